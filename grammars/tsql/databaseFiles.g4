// Files and options of CREATE DATABASE.
parser grammar databaseFiles;

window_frame_extent
    : window_frame_preceding
    | BETWEEN window_frame_bound AND window_frame_bound
    ;

window_frame_bound
    : window_frame_preceding
    | window_frame_following
    ;

window_frame_preceding
    : UNBOUNDED PRECEDING
    | DECIMAL PRECEDING
    | CURRENT ROW
    ;

window_frame_following
    : UNBOUNDED FOLLOWING
    | DECIMAL FOLLOWING
    ;

// The settings of FILESTREAM come in either order. The server allows each of them once.
create_database_option
    : FILESTREAM LR_BRACKET (NON_TRANSACTED_ACCESS EQUAL (FULL | OFF | READ_ONLY) | DIRECTORY_NAME EQUAL STRING)
        (COMMA (NON_TRANSACTED_ACCESS EQUAL (FULL | OFF | READ_ONLY) | DIRECTORY_NAME EQUAL STRING))* RR_BRACKET
    | external_access_option
    | ID EQUAL (ON | OFF | id_) (LR_BRACKET DIRECTORY_NAME EQUAL STRING RR_BRACKET)?
    ;

database_filestream_option
    : LR_BRACKET (NON_TRANSACTED_ACCESS EQUAL (FULL | OFF | READ_ONLY) | DIRECTORY_NAME EQUAL STRING) RR_BRACKET
    ;

database_file_spec
    : file_group
    | file_spec
    ;

// A comma after the group's last file always continues the group.
file_group
    : FILEGROUP id_ (CONTAINS FILESTREAM)? DEFAULT? (CONTAINS MEMORY_OPTIMIZED_DATA)? file_spec (COMMA file_spec)*
    ;

file_spec
    : LR_BRACKET NAME EQUAL (id_ | STRING) COMMA? FILENAME EQUAL file=STRING COMMA?
        (SIZE EQUAL file_size COMMA?)?
        (MAXSIZE EQUAL (file_size | UNLIMITED) COMMA?)?
        (FILEGROWTH EQUAL file_size COMMA?)? RR_BRACKET
    ;
