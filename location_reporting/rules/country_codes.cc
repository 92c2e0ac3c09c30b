/*
 * Holds the tables behind the country rules and the lookups in them. The tables are plain strings;
 * on first use each is cut up by wordsIn() into a static set or map, which C++ initialises once
 * even when several threads come at the same time, and which callers then share by reference. Keys
 * are in lower case, so whoever searches a returned set or map must lower the code first. The
 * required languages are derived from the whitelist and need no upkeep of their own.
 */
#include "location_reporting/rules/country.h"
#include "platform/base/text.h"

namespace dulm {

// The pieces are joined into one string, so each line has to end with a space; otherwise "cg" and
// "ch" would become the one word "cgch". "an" has to stay as long as mobile code 362 leads to it,
// or create() would refuse that card's country. "zz" mustn't be added, since it stands for the
// unknown country.
static constexpr const char* isoCodes =
    "ad ae af ag ai al am an ao aq ar as at au aw ax az ba bb bd be bf bg bh bi bj bl bm bn bo bq br bs bt bv bw by bz ca cc cd cf cg "
    "ch ci ck cl cm cn co cr cu cv cw cx cy cz de dj dk dm do dz ec ee eg eh er es et fi fj fk fm fo fr ga gb gd ge gf gg gh gi gl gm "
    "gn gp gq gr gs gt gu gw gy hk hm hn hr ht hu id ie il im in io iq ir is it je jm jo jp ke kg kh ki km kn kp kr kw ky kz la lb lc "
    "li lk lr ls lt lu lv ly ma mc md me mf mg mh mk ml mm mn mo mp mq mr ms mt mu mv mw mx my mz na nc ne nf ng ni nl no np nr nu nz "
    "om pa pe pf pg ph pk pl pm pn pr ps pt pw py qa re ro rs ru rw sa sb sc sd se sg sh si sj sk sl sm sn so sr ss st sv sx sy sz tc "
    "td tf tg th tj tk tl tm tn to tr tt tv tw tz ua ug um us uy uz va vc ve vg vi vn vu wf ws ye yt za zm zw ";

/// Which languages will do for which countries. In the last ones locations could be reported, but the texts are in none of their languages.
static constexpr std::pair<const char*, const char*> countriesByLanguages[] = {
    {"en", "ag bs bz bw ca fj gh ie ke mu na nz ng ph za tz tt ug us zm zw"},
    {"en en_AU", "au"},
    {"en en_GB", "gb"},
    {"en en_IN", "in"},
    {"en ms", "sg"},
    {"ms", "my"},
    {"es", "ar bo cl cr do ec sv gt hn mx pa py pe es uy ve"},
    {"fr", "bj bf ci fr ga ht ml ne rw sn tg"},
    {"fr de", "lu"},
    {"fr nl", "be"},
    {"de fr it", "ch"},
    {"de", "at de"},
    {"nl", "nl"},
    {"it", "it"},
    {"pt", "ao br cv mz"},
    {"pt pt_PT", "pt"},
    {"ar", "bh eg jo kw lb om qa sa ae"},
    {"he ar", "il"},
    {"cs", "cz"},
    {"da", "dk"},
    {"el", "gr"},
    {"fi", "fi"},
    {"hr", "ba hr"},
    {"hu", "hu"},
    {"id", "id"},
    {"ja", "jp"},
    {"no nb", "no"},
    {"pl", "pl"},
    {"ro", "ro"},
    {"ru", "ru"},
    {"sk", "sk"},
    {"sv", "se"},
    {"th", "th"},
    {"uk", "ua"},
    {"zh_HK zh_CN zh_TW zh_Hans zh_Hant", "hk"},
    {"zh_TW zh_Hant", "tw"},
    {"", "al dz am aw az bd bb by bg kh co ee gw is jm kz kr kg la lv lt mk mt md ma np an pk pg pr rs si lk tj tn tr tm uz vn ye"},
};

// "340" is also Guadeloupe's.
static constexpr const char* countriesByMobileCode =
    "204:nl 206:be 208:fr 212:mc 213:ad 214:es 216:hu 218:ba 219:hr 220:rs 222:it 225:va 226:ro 228:ch 230:cz 231:sk 232:at 234:gb "
    "235:gb 238:dk 240:se 242:no 244:fi 246:lt 247:lv 248:ee 250:ru 255:ua 257:by 259:md 260:pl 262:de 266:gi 268:pt 270:lu 272:ie "
    "274:is 276:al 278:mt 280:cy 282:ge 283:am 284:bg 286:tr 288:fo 290:gl 292:sm 293:si 294:mk 295:li 297:me 302:ca 308:pm 310:us "
    "311:us 312:us 313:us 314:us 315:us 316:us 330:pr 332:vi 334:mx 338:jm 340:mq 342:bb 344:ag 346:ky 348:vg 350:bm 352:gd 354:ms "
    "356:kn 358:lc 360:vc 362:an 363:aw 364:bs 365:ai 366:dm 368:cu 370:do 372:ht 374:tt 376:tc 400:az 401:kz 402:bt 404:in 405:in "
    "410:pk 412:af 413:lk 414:mm 415:lb 416:jo 417:sy 418:iq 419:kw 420:sa 421:ye 422:om 424:ae 425:il 426:bh 427:qa 428:mn 429:np "
    "430:ae 431:ae 432:ir 434:uz 436:tj 437:kg 438:tm 440:jp 441:jp 450:kr 452:vn 454:hk 455:mo 456:kh 457:la 460:cn 461:cn 466:tw "
    "467:kp 470:bd 472:mv 502:my 505:au 510:id 514:tl 515:ph 520:th 525:sg 528:bn 530:nz 536:nr 537:pg 539:to 540:sb 541:vu 542:fj "
    "543:wf 544:as 545:ki 546:nc 547:pf 548:ck 549:ws 550:fm 551:mh 552:pw 602:eg 603:dz 604:ma 605:tn 606:ly 607:gm 608:sn 609:mr "
    "610:ml 611:gn 612:ci 613:bf 614:ne 615:tg 616:bj 617:mu 618:lr 619:sl 620:gh 621:ng 622:td 623:cf 624:cm 625:cv 626:st 627:gq "
    "628:ga 629:cg 630:cd 631:ao 632:gw 633:sc 634:sd 635:rw 636:et 637:so 638:dj 639:ke 640:tz 641:ug 642:bi 643:mz 645:zm 646:mg "
    "647:tf 648:zw 649:na 650:mw 651:ls 652:bw 653:sz 654:km 655:za 657:er 702:bz 704:gt 706:sv 708:hn 710:ni 712:cr 714:pa 716:pe "
    "722:ar 724:br 730:cl 732:co 734:ve 736:bo 738:gy 740:ec 742:gf 744:py 746:sr 748:uy 750:fk ";

// Trimming takes off the space at the end of the tables, so that it adds no empty word. Empty text
// gives an empty set, which the whitelist's last row relies on: its countries are listed, but with
// no language.
static std::set<std::string> wordsIn(std::string_view text) {
    if (text.empty()) return {};
    const auto words = split(trim(text), " ");
    return {words.begin(), words.end()};
}

const std::set<std::string>& ULRCountry::ISO3166Dash1Alpha2CountryCodes() {
    static const auto codes = wordsIn(isoCodes);
    return codes;
}

// Takes "DE" as well as "de"; "" and "zz" fail.
bool ULRCountry::isValidISO3166Dash1Alpha2CountryCode(const std::string& code) {
    return ISO3166Dash1Alpha2CountryCodes().contains(lowercaseAscii(code));
}

// "uk" isn't in the ISO table and would be lost without the special case. So "UK" gives "gb", "DE"
// gives "de", and an empty or unknown code gives nothing.
std::optional<std::string> ULRCountry::ISO3166Dash1Alpha2FromCarrierCountryCode(const std::string& carriersCode) {
    const std::string code = lowercaseAscii(carriersCode);
    if (code == "uk") return "gb";
    return isValidISO3166Dash1Alpha2CountryCode(code) ? std::optional(code) : std::nullopt;
}

std::optional<std::string> ULRCountry::ISO3166Dash1Alpha2CountryCodeFromMobileCountryCode(const std::string& code) {
    static const auto countries = [] {
        std::map<std::string, std::string> table;
        // Entries have a fixed form: "262:de" is cut into "262" and "de", and one without the
        // colon and country would make substr throw. emplace keeps the first entry for a code, and
        // the set hands them over sorted. With "340:gp" beside "340:mq", "gp" would win wherever
        // it stood in the table.
        for (auto& entry : wordsIn(countriesByMobileCode)) table.emplace(entry.substr(0, 3), entry.substr(4));
        return table;
    }();
    // The code has to match digit for digit; anything else, such as an empty one, gives nothing.
    const auto found = countries.find(code);
    return found == countries.end() ? std::nullopt : std::optional(found->second);
}

// These are valid ISO codes as well, so create() makes such a country and only restriction() tells
// it apart.
const std::set<std::string>& ULRCountry::blacklistCountryCodes() {
    static const std::set<std::string> codes{"cn", "ir"};
    return codes;
}

const std::map<std::string, ULRCountry::Languages>& ULRCountry::whitelistCountryLanguageMapping() {
    static const auto mapping = [] {
        std::map<std::string, Languages> table;
        // Turns the rows round: from "fr nl" and "be" comes "be" with the set of "fr" and "nl". A
        // country that stood in two rows would keep the languages of the first, not get both.
        for (auto& [languages, countries] : countriesByLanguages)
            for (auto& country : wordsIn(countries)) table.emplace(country, wordsIn(languages));
        return table;
    }();
    return mapping;
}

// The union over all listed countries, wider than any one of them needs: without "en_AU" the list
// is incomplete, yet "au" still passes with "en". Rows without languages add nothing.
const ULRCountry::Languages& ULRCountry::whitelistRequiredLocalizationLanguages() {
    static const auto required = [] {
        Languages all;
        for (auto& [country, languages] : whitelistCountryLanguageMapping()) all.insert(languages.begin(), languages.end());
        return all;
    }();
    return required;
}

}  // namespace dulm
