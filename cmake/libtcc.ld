/* Gathers the variables of libtcc that only a compile uses: all but those of its lock, and of the
   program that tcc_run is running. See src/server/script/compiler_calls.cpp. */
SECTIONS { tcc_globals 0 : { *(EXCLUDE_FILE(*libtcc.o *tccrun.o) .bss) } }
