// DBCC commands.
parser grammar dbcc;

dbcc_checkalloc_option
    : ALL_ERRORMSGS
    | ESTIMATEONLY
    | NO_INFOMSGS
    | TABLOCK
    ;

dbcc_checkalloc
    : name=CHECKALLOC (
            LR_BRACKET (database=id_ | databaseid=STRING | DECIMAL)
                (COMMA NOINDEX | COMMA (REPAIR_ALLOW_DATA_LOSS | REPAIR_FAST | REPAIR_REBUILD))? RR_BRACKET
                (WITH dbcc_option=dbcc_checkalloc_option (COMMA dbcc_option=dbcc_checkalloc_option)*)?
        )?
    ;

dbcc_checkcatalog
    : name=CHECKCATALOG (LR_BRACKET (database=id_ | databasename=STRING | DECIMAL) RR_BRACKET)? (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_checkconstraints_option
    : ALL_CONSTRAINTS
    | ALL_ERRORMSGS
    | NO_INFOMSGS
    ;

dbcc_checkconstraints
    : name=CHECKCONSTRAINTS
        (LR_BRACKET (table_or_constraint=id_ | table_or_constraint_name=STRING) RR_BRACKET)?
        (WITH dbcc_option=dbcc_checkconstraints_option (COMMA dbcc_option=dbcc_checkconstraints_option)*)?
    ;

dbcc_checkdb_table_option
    : ALL_ERRORMSGS
    | EXTENDED_LOGICAL_CHECKS
    | NO_INFOMSGS
    | TABLOCK
    | ESTIMATEONLY
    | PHYSICAL_ONLY
    | DATA_PURITY
    | MAXDOP EQUAL max_dregree_of_parallelism=DECIMAL
    ;

dbcc_checkdb
    : name=CHECKDB (
            LR_BRACKET (database=id_ | databasename=STRING | DECIMAL)
                (COMMA (NOINDEX | REPAIR_ALLOW_DATA_LOSS | REPAIR_FAST | REPAIR_REBUILD))? RR_BRACKET
        )?
        (WITH dbcc_option=dbcc_checkdb_table_option (COMMA dbcc_option=dbcc_checkdb_table_option)*)?
    ;

dbcc_checkfilegroup_option
    : ALL_ERRORMSGS
    | NO_INFOMSGS
    | TABLOCK
    | ESTIMATEONLY
    | PHYSICAL_ONLY
    | MAXDOP EQUAL max_dregree_of_parallelism=DECIMAL
    ;

dbcc_checkfilegroup
    : name=CHECKFILEGROUP (
            LR_BRACKET (filegroup_id=DECIMAL | filegroup_name=STRING)
                (COMMA (NOINDEX | REPAIR_ALLOW_DATA_LOSS | REPAIR_FAST | REPAIR_REBUILD))? RR_BRACKET
        )?
        (WITH dbcc_option=dbcc_checkfilegroup_option (COMMA dbcc_option=dbcc_checkfilegroup_option)*)?
    ;

dbcc_checktable
    : name=CHECKTABLE LR_BRACKET table_or_view_name=STRING
        (COMMA (NOINDEX | REPAIR_ALLOW_DATA_LOSS | REPAIR_FAST | REPAIR_REBUILD | index_id=expression))? RR_BRACKET
        (WITH dbcc_option=dbcc_checkdb_table_option (COMMA dbcc_option=dbcc_checkdb_table_option)*)?
    ;

dbcc_cleantable
    : name=CLEANTABLE LR_BRACKET (database=id_ | databasename=STRING | DECIMAL) COMMA
        (table_or_view=id_ | table_or_view_name=STRING) (COMMA batch_size=DECIMAL)? RR_BRACKET
        (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_clonedatabase_option
    : BACKUP_CLONEDB
    | NO_QUERYSTORE
    | NO_STATISTICS
    | SERVICEBROKER
    | VERIFY_CLONEDB
    ;

dbcc_clonedatabase
    : name=CLONEDATABASE LR_BRACKET source_database=id_ COMMA target_database=id_ RR_BRACKET
        (WITH dbcc_option=dbcc_clonedatabase_option (COMMA dbcc_option=dbcc_clonedatabase_option)*)?
    ;

dbcc_pdw_showspaceused
    : name=PDW_SHOWSPACEUSED (LR_BRACKET tablename=id_ RR_BRACKET)? (WITH dbcc_option=IGNORE_REPLICATED_TABLE_CACHE)?
    ;

dbcc_proccache
    : name=PROCCACHE (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_showcontig_option
    : ALL_INDEXES
    | ALL_LEVELS
    | FAST
    | NO_INFOMSGS
    | TABLERESULTS
    ;

dbcc_showcontig
    : name=SHOWCONTIG
        (LR_BRACKET table_or_view=expression (COMMA index=expression)? RR_BRACKET)?
        (WITH dbcc_option=dbcc_showcontig_option (COMMA dbcc_showcontig_option)*)?
    ;

dbcc_shrinklog
    : name=SHRINKLOG (LR_BRACKET SIZE EQUAL (DECIMAL (GB | MB | TB) | DEFAULT) RR_BRACKET)? (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_dbreindex
    : name=DBREINDEX LR_BRACKET table=id_or_string (COMMA index_name=id_or_string (COMMA fillfactor=expression)?)? RR_BRACKET
        (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_dll_free
    : dllname=id_ LR_BRACKET name=FREE RR_BRACKET (WITH dbcc_option=NO_INFOMSGS)?
    ;

dbcc_dropcleanbuffers
    : name=DROPCLEANBUFFERS (LR_BRACKET (COMPUTE | ALL) RR_BRACKET)? (WITH dbcc_option=NO_INFOMSGS)?
    ;

// Every command word is also a name: DBCC PROCCACHE (FREE) unloads a DLL of that name.
dbcc_clause
    : DBCC (
            dbcc_checkalloc
            | dbcc_checkcatalog
            | dbcc_checkconstraints
            | dbcc_checkdb
            | dbcc_checkfilegroup
            | dbcc_checktable
            | dbcc_cleantable
            | dbcc_clonedatabase
            | dbcc_dbreindex
            | dbcc_dll_free
            | dbcc_dropcleanbuffers
            | dbcc_pdw_showspaceused
            | dbcc_proccache
            | dbcc_showcontig
            | dbcc_shrinklog
        )
    ;
