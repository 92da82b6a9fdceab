# Makes files a part of the target, where ResourceBuffer finds them by name.
function(embed_resources target)
    set(code "// Written by embed_resources.\n")
    foreach(path ${ARGN})
        get_filename_component(name ${path} NAME)
        string(MAKE_C_IDENTIFIER ${name} label)
        string(APPEND code "asm(R\"(
    .pushsection .rodata
.Lname_${label}: .asciz \"${name}\"
    .balign 16
.Lbytes_${label}: .incbin \"${path}\"
.Lend_${label}:
    .popsection
    .pushsection embeddedResources, \"aw\"
    .balign 8
    .quad .Lname_${label}, .Lbytes_${label}, .Lend_${label} - .Lbytes_${label}
    .popsection
)\");\n")
    endforeach()
    set(source ${CMAKE_CURRENT_BINARY_DIR}/${target}-resources.cpp)
    file(CONFIGURE OUTPUT ${source} CONTENT "${code}" @ONLY)
    target_sources(${target} PRIVATE ${source})
    set_source_files_properties(${source} TARGET_DIRECTORY ${target} PROPERTIES OBJECT_DEPENDS "${ARGN}")
endfunction()
