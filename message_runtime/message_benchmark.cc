// Messages beside code written by hand for exactly these bytes. "allocations" counts them for each round.
#include <benchmark/benchmark.h>

#include <thread>

#include "message_runtime/test_messages/everything.proto.h"
#include "messages/link/connect.proto.h"
#include "messages/link/data_bundle.proto.h"
#include "messages/link/message.proto.h"
#include "messages/link/rpc_request.proto.h"
#include "platform/base/text.h"

// Each thread counts for itself, so measure() sees only what the thread that runs the rounds
// allocates.
static thread_local uint64_t allocations;  // a shared counter would take half as long as an allocation
// This replaces the operator for the whole program, so allocations inside the libraries count too.
// The standard array form ends up here as well; the form for over-aligned types doesn't.
[[gnu::noinline]] void* operator new(size_t size) {
    ++allocations;
    return std::malloc(size);
}
// Memory from malloc() has to go back through free(), so both forms of delete are replaced along
// with new. The sized one is for calls where the compiler knows the size.
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace dulm {
namespace {

// The standard library locks nothing until a process has its second thread. The phone always has several.
const bool hasThreads = (std::thread([] {}).join(), true);

template <class F>
void measure(benchmark::State& state, F&& round) {
    // Read after the caller has prepared its data, so only the rounds count and not the building
    // of the input.
    const uint64_t before = allocations;
    for (auto _ : state) round();
    // An average: 50 allocations in 10 rounds show as 5. Dividing as double keeps the fraction
    // when only some rounds allocate.
    state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}

// What somebody would write who knew only these messages: checked reading into plain structures of the same shape.

struct Reader {
    // Nothing is copied: the bytes must outlive the reader and the views that bytes() returns.
    // This member has to stay before "end", whose initial value is computed from it.
    const uint8_t* at;
    const uint8_t* end;
    explicit Reader(std::string_view bytes) : at(reinterpret_cast<const uint8_t*>(bytes.data())), end(at + bytes.size()) {}

    // Seven bits from each byte, the lowest first, for as long as the top bit is set. 0xAC 0x02
    // gives 44 + (2 << 7) = 300. After ten bytes without an end it throws, since the shift would
    // reach 70.
    uint64_t varint() {
        uint64_t value = 0;
        for (int shift = 0; shift < 64; shift += 7) {
            if (at == end) throw std::runtime_error("truncated");
            value |= uint64_t(*at & 0x7F) << shift;
            if (*at++ < 0x80) return value;
        }
        throw std::runtime_error("too long");
    }
    std::string_view bytes() {
        const uint64_t size = varint();
        // The size is compared with what is left before the pointer moves, so a huge one can't
        // carry it past the end or wrap it around.
        if (size > uint64_t(end - at)) throw std::runtime_error("truncated");
        at += size;
        return {reinterpret_cast<const char*>(at - size), size};
    }
    std::string text() {
        const auto read = bytes();
        // Text that isn't valid UTF-8 reads as empty and doesn't end the parsing.
        return isValidUtf8(read) ? std::string(read) : std::string();
    }
    // The low three bits of a tag are its wire type. Type 2 has a length in front and everything
    // else is read as a varint, so the input may hold no fields of fixed width.
    void skip(uint64_t tag) { (tag & 7) == 2 ? void(bytes()) : void(varint()); }
};

// A length comes before the bytes it counts, so a nested message is first written into a Writer of
// its own and then appended with bytes().
struct Writer {
    std::string out;
    void varint(uint64_t value) {
        // The conversion to char keeps the low byte only: 300 is 0x12C, with the top bit set
        // 0x1AC, and goes out as 0xAC. The remaining 2 follows as the last byte.
        for (; value >= 0x80; value >>= 7) out += char(value | 0x80);
        out += char(value);
    }
    // The tag is the finished number, with field and wire type in it: 82 is 10 << 3 | 2, field 10
    // with a length.
    void bytes(uint32_t tag, std::string_view value) {
        varint(tag);
        varint(value.size());
        out += value;
    }
};

struct HandValue {
    std::string text;
    int64_t number = 0;
};
struct HandTypedValue {
    // The type stays 1 when the wire has none. write() takes 2 for text and everything else for a
    // number.
    int type = 1;
    std::shared_ptr<HandValue> value;
};
struct HandField {
    std::string name;
    std::shared_ptr<HandTypedValue> typed;
};

// The outer message and the call in it are flattened into one structure, and the bundle, which is
// bytes inside the call, is decoded in the same go. One read() thus does what takes two parses
// with the generated classes.
struct HandEnvelope {
    int32_t requestId = 0;
    std::string package, action;
    std::vector<std::shared_ptr<HandField>> fields;

    static HandEnvelope read(std::string_view wire) {
        HandEnvelope envelope;
        Reader outer(wire);
        while (outer.at != outer.end) {
            const auto tag = outer.varint();
            // Only field 10, the call, matters at this level; other fields are stepped over.
            if (tag != 82) {
                outer.skip(tag);
                continue;
            }
            Reader call(outer.bytes());
            // The cases are whole tags: 8 is field 1 as a varint, and 18, 50 and 58 are fields 2,
            // 6 and 7 with a length.
            while (call.at != call.end) switch (const auto tag = call.varint(); tag) {
                    case 8:
                        envelope.requestId = int32_t(call.varint());
                        break;
                    case 18:
                        envelope.package = call.text();
                        break;
                    case 50:
                        envelope.action = call.text();
                        break;
                    case 58:
                        envelope.readBundle(call.bytes());
                        break;
                    default:
                        call.skip(tag);
                }
        }
        return envelope;
    }
    void readBundle(std::string_view wire) {
        Reader bundle(wire);
        while (bundle.at != bundle.end) {
            // The tag is read and dropped: whatever stands in a bundle is taken for an entry with
            // a length.
            bundle.varint();
            auto read = std::make_shared<HandField>();
            Reader field(bundle.bytes());
            while (field.at != field.end) {
                const auto tag = field.varint();
                if (tag == 10) {
                    read->name = field.text();
                    continue;
                }
                // Everything but the name counts as the typed value, and if there are several the
                // last one wins.
                read->typed = readTyped(field.bytes());
            }
            fields.push_back(std::move(read));
        }
    }
    static std::shared_ptr<HandTypedValue> readTyped(std::string_view wire) {
        auto read = std::make_shared<HandTypedValue>();
        Reader typed(wire);
        while (typed.at != typed.end) {
            // As in readBundle(), there are just two cases: tag 8 is the type, and anything else
            // is taken for the value.
            if (typed.varint() == 8) {
                read->type = int(typed.varint());
                continue;
            }
            read->value = std::make_shared<HandValue>();
            Reader value(typed.bytes());
            while (value.at != value.end) switch (const auto tag = value.varint(); tag) {
                    case 18:
                        read->value->text = value.text();
                        break;
                    case 40:
                        read->value->number = int64_t(value.varint());
                        break;
                    default:
                        value.skip(tag);
                }
        }
        return read;
    }
    // Built from the inside out, because each level needs the finished bytes of the one below.
    // Order and tags must match the generated classes to the byte, which EnvelopeWriteByHand
    // compares. Every field must have its typed value and the value in that, since both pointers
    // are followed without a check.
    std::string write() const {
        Writer bundle;
        for (auto& field : fields) {
            Writer value, typed, whole;
            if (field->typed->type == 2) {
                value.bytes(18, field->typed->value->text);
            } else {
                value.varint(40);
                // A negative number becomes a huge unsigned one here and takes ten bytes, as the
                // wire format wants it.
                value.varint(uint64_t(field->typed->value->number));
            }
            typed.varint(8);
            typed.varint(uint64_t(field->typed->type));
            typed.bytes(18, value.out);
            whole.bytes(10, field->name);
            whole.bytes(18, typed.out);
            bundle.bytes(10, whole.out);
        }
        Writer call, outer;
        call.varint(8);
        call.varint(uint64_t(requestId));
        call.bytes(18, package);
        call.bytes(50, action);
        call.bytes(58, bundle.out);
        outer.bytes(82, call.out);
        // A member of a local variable isn't moved by a plain return, so without std::move the
        // string would be copied and an allocation counted for it.
        return std::move(outer.out);
    }
};

// Twenty entries, by turns a number and a text, beginning with the number 0. The bundle is
// serialized first and then put into the request as plain bytes.
Data envelope() {
    auto bundle = make<BFZDataBundle>();
    for (int i = 0; i < 20; ++i) {
        auto field = make<BFZDataBundle_Field>();
        field->setName("field" + std::to_string(i));
        const bool text = i % 2;
        // Type and value have to agree, because HandEnvelope::write() picks the member to write by
        // the type.
        field->typedValue()->setType(text ? BFZDataBundle_Field_TypedValue_Type::String : BFZDataBundle_Field_TypedValue_Type::Long);
        if (text)
            field->typedValue()->value()->setValueString("a text of twenty-odd bytes");
        else
            field->typedValue()->value()->setValueLong(i * 1000000);
        bundle->fieldArray().add(field);
    }
    auto message = make<BFZMessage>();
    message->rpcRequest()->setRequestId(7);
    message->rpcRequest()->setPackageName("com.quemba.brisken.wearable.app");
    message->rpcRequest()->setAction("/ping");
    message->rpcRequest()->setData_p(bundle->data());
    return message->data();
}

void EnvelopeParse(benchmark::State& state) {
    const Data wire = envelope();
    measure(state, [&] {
        auto message = parseFromData<BFZMessage>(wire);
        // The request holds the bundle as bytes, so a second parse is needed to reach the entries.
        // DoNotOptimize() keeps the compiler from dropping a result that nobody uses.
        benchmark::DoNotOptimize(parseFromData<BFZDataBundle>(message->rpcRequest()->data_p()));
    });
}
void EnvelopeParseByHand(benchmark::State& state) {
    const Data wire = envelope();
    measure(state, [&] { benchmark::DoNotOptimize(HandEnvelope::read(wire.view())); });
}
void EnvelopeWrite(benchmark::State& state) {
    auto message = parseFromData<BFZMessage>(envelope());
    auto bundle = parseFromData<BFZDataBundle>(message->rpcRequest()->data_p());
    measure(state, [&] {
        // The bundle is serialized anew in each round, since the version by hand also writes its
        // entries each time.
        message->rpcRequest()->setData_p(bundle->data());
        benchmark::DoNotOptimize(message->data());
    });
}
void EnvelopeWriteByHand(benchmark::State& state) {
    const Data wire = envelope();
    const auto message = HandEnvelope::read(wire.view());
    // Times can be compared only if both sides produce the same bytes, so a difference is reported
    // as an error instead of a time.
    if (message.write() != wire.view()) state.SkipWithError("the two don't write the same");
    // Wrapped in Data because data() on the generated side returns that too.
    measure(state, [&] { benchmark::DoNotOptimize(Data(message.write())); });
}

struct HandPiece {
    Data payload;
    std::string digest;
    // The queue is -1, not 0, when the wire doesn't name one.
    int32_t current = 0, total = 0, queue = -1;
    static HandPiece read(std::string_view wire) {
        HandPiece piece;
        Reader in(wire);
        while (in.at != in.end) switch (const auto tag = in.varint(); tag) {
                case 10: {
                    const auto bytes = in.bytes();
                    piece.payload = Data(bytes.data(), bytes.size());
                    break;
                }
                case 18:
                    piece.digest = in.text();
                    break;
                case 24:
                    piece.current = int32_t(in.varint());
                    break;
                case 32:
                    piece.total = int32_t(in.varint());
                    break;
                case 40:
                    piece.queue = int32_t(in.varint());
                    break;
                default:
                    in.skip(tag);
            }
        return piece;
    }
    std::string write() const {
        Writer out;
        // One reservation for everything: beside its payload, the message from piece() needs 39
        // bytes for tags, lengths, the digest of 27 characters and the three numbers, so 64 are
        // enough.
        out.out.reserve(payload.size() + 64);
        out.bytes(10, payload.view());
        out.bytes(18, digest);
        out.varint(24), out.varint(uint64_t(current));
        out.varint(32), out.varint(uint64_t(total));
        out.varint(40), out.varint(uint64_t(queue));
        return std::move(out.out);
    }
};

Data piece() {
    auto message = make<BFZMessagePiece>();
    message->setPayload(Data(std::string(1000, 'x')));
    message->setDigest("abcdefghijklmnopqrstuvwxyz0");
    message->setCurrentPiece(3);
    message->setTotalPieces(200);
    message->setQueueId(1);
    return message->data();
}

void PieceParse(benchmark::State& state) {
    const Data wire = piece();
    measure(state, [&] { benchmark::DoNotOptimize(parseFromData<BFZMessagePiece>(wire)); });
}
void PieceParseByHand(benchmark::State& state) {
    const Data wire = piece();
    // On the heap, as the generated side also returns its message by pointer; otherwise one
    // allocation would be missing from the comparison.
    measure(state, [&] { benchmark::DoNotOptimize(std::make_shared<HandPiece>(HandPiece::read(wire.view()))); });
}
void PieceWrite(benchmark::State& state) {
    // Parsed once before the rounds, which then serialize the same unchanged message over and
    // over.
    auto message = parseFromData<BFZMessagePiece>(piece());
    measure(state, [&] { benchmark::DoNotOptimize(message->data()); });
}
void PieceWriteByHand(benchmark::State& state) {
    const Data wire = piece();
    const auto message = HandPiece::read(wire.view());
    if (message.write() != wire.view()) state.SkipWithError("the two don't write the same");
    measure(state, [&] { benchmark::DoNotOptimize(Data(message.write())); });
}

Data numbers() {
    auto message = make<TSTEverything>();
    // The values run up to 9999 * 37 = 369963, which is below 2^21, so none takes more than three
    // bytes.
    for (int i = 0; i < 10000; ++i) message->packedInt32Array().add(i * 37);
    return message->data();
}

void NumbersParse(benchmark::State& state) {
    const Data wire = numbers();
    measure(state, [&] { benchmark::DoNotOptimize(parseFromData<TSTEverything>(wire)); });
}
// Expects exactly one packed field: its tag is dropped unread, and the varints follow one another
// without tags up to the end of the run.
std::vector<int32_t> readNumbers(std::string_view wire) {
    Reader in(wire);
    in.varint();
    Reader run(in.bytes());
    std::vector<int32_t> values;
    while (run.at != run.end) values.push_back(int32_t(run.varint()));
    return values;
}
void NumbersParseByHand(benchmark::State& state) {
    const Data wire = numbers();
    measure(state, [&] { benchmark::DoNotOptimize(readNumbers(wire.view())); });
}
void NumbersWrite(benchmark::State& state) {
    auto message = parseFromData<TSTEverything>(numbers());
    measure(state, [&] { benchmark::DoNotOptimize(message->data()); });
}
void NumbersWriteByHand(benchmark::State& state) {
    const Data wire = numbers();
    const auto values = readNumbers(wire.view());
    auto write = [&] {
        Writer run, out;
        // Three bytes for each value is the most that numbers() needs, so the run never grows
        // while it is written.
        run.out.reserve(values.size() * 3);
        for (auto value : values) run.varint(uint64_t(int64_t(value)));
        // Field 48 with a length: the tag is 386, itself a varint of two bytes, 0x82 0x03.
        out.bytes(48 << 3 | 2, run.out);
        return std::move(out.out);
    };
    if (write() != wire.view()) state.SkipWithError("the two don't write the same");
    measure(state, [&] { benchmark::DoNotOptimize(Data(write())); });
}

// A message without texts and children is one piece of memory, and finding out its size takes none.
void NumbersOnly(benchmark::State& state) {
    // The message is made inside the round, so the counter includes the memory of the message
    // itself.
    measure(state, [&] {
        auto message = make<BFZConnect>();
        message->setWireVersion(1);
        message->setNodeBriskenId(2);
        benchmark::DoNotOptimize(message->serializedSize());
    });
}

// Results come in the order of registration, which puts each version by hand right below its
// generated counterpart.
BENCHMARK(NumbersOnly);
BENCHMARK(EnvelopeParse);
BENCHMARK(EnvelopeParseByHand);
BENCHMARK(EnvelopeWrite);
BENCHMARK(EnvelopeWriteByHand);
BENCHMARK(PieceParse);
BENCHMARK(PieceParseByHand);
BENCHMARK(PieceWrite);
BENCHMARK(PieceWriteByHand);
BENCHMARK(NumbersParse);
BENCHMARK(NumbersParseByHand);
BENCHMARK(NumbersWrite);
BENCHMARK(NumbersWriteByHand);

}  // namespace
}  // namespace dulm
