# Copies the script engine's source FROM the package's folder INTO ours, with what lets us interrupt it.

# Copies a file, with pairs of a pattern and what takes its place.
function(copy_changed from to)
    file(READ ${FROM}/${from} text)
    while(ARGN)
        list(POP_FRONT ARGN pattern replacement)
        if(NOT text MATCHES "${pattern}")
            message(FATAL_ERROR "The package duktape-dev has changed: its ${FROM}/${from} has nothing like \"${pattern}\" any more. "
                "Find what does the same work there now, and change the pattern in platform/script/copy_engine.cmake. "
                "Until then, install the package's former version.")
        endif()
        string(REGEX REPLACE "${pattern}" "${replacement}" text "${text}")
    endwhile()
    file(WRITE ${INTO}/${to}.new "${text}")
    file(COPY_FILE ${INTO}/${to}.new ${INTO}/${to} ONLY_IF_DIFFERENT)
endfunction()

copy_changed(duktape.h duktape.h)
copy_changed(duk_config.h duk_config.h "/. __OVERRIDE_DEFINES__ ./" "#include <platform/script/engine_settings.h>")
# The engine only stops between instructions, and one of them can be a built-in call of hours. So its loops count steps too: those over
# an array's elements, along a text, and those that compile and match a pattern.
copy_changed(duktape.c duktape.cc
    "#define DUK_HTHREAD_INTCTR_DEFAULT [^\n]*" "#define DUK_HTHREAD_INTCTR_DEFAULT dulm::script_engine::stepsBetweenChecks"
    "duk_hobject_getprop\\(duk_hthread [^)]*\\) {" "\\0 DULM_SCRIPT_STEPS(thr, 1)"
    "duk__case_transform_helper\\(duk_hthread [^)]*\\) {" "\\0 DULM_SCRIPT_STEPS(thr, cp < 0x80 ? 1 : 32)"
    "duk_bw_insert_raw_bytes\\(duk_hthread [^)]*\\) {" "\\0 DULM_SCRIPT_STEPS(thr, 1 + DUK_BW_GET_SIZE(thr, bw) / 64)"
    "re_ctx->steps_count\\+\\+" "DULM_SCRIPT_STEPS(re_ctx->thr, 1) \\0"
    "if \\(duk_memcmp\\([^\n]* q_blen\\) == 0\\)" "DULM_SCRIPT_STEPS(thr, 1 + q_blen / 64) \\0")
