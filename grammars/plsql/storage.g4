// Compression, in-memory, storage and lifecycle clauses of tables.
parser grammar storage;

table_compression
    : COMPRESS (BASIC | FOR (OLTP | (QUERY | ARCHIVE) (LOW | HIGH)? | ALL OPERATIONS | DIRECT_LOAD OPERATIONS))?
    | ROW STORE COMPRESS (BASIC | ADVANCED)?
    | COLUMN STORE COMPRESS (FOR (QUERY | ARCHIVE) (LOW | HIGH)?)? (NO? ROW LEVEL LOCKING)?
    | NOCOMPRESS
    ;

inmemory_table_clause
    : inmemory_column_clause+
    | (INMEMORY inmemory_attributes? | NO INMEMORY) inmemory_column_clause*
    ;

inmemory_attributes
    : (inmemory_memcompress | inmemory_priority | inmemory_distribute | inmemory_duplicate)+
    ;

inmemory_memcompress
    : MEMCOMPRESS FOR (DML | (QUERY | CAPACITY) (LOW | HIGH)?)
    | NO MEMCOMPRESS
    ;

inmemory_priority
    : PRIORITY (NONE | LOW | MEDIUM | HIGH | CRITICAL)
    ;

inmemory_distribute
    : DISTRIBUTE (AUTO | BY (ROWID RANGE | PARTITION | SUBPARTITION))? (FOR SERVICE (DEFAULT | ALL | identifier | NONE))?
    ;

inmemory_duplicate
    : DUPLICATE ALL?
    | NO DUPLICATE
    ;

inmemory_column_clause
    : (INMEMORY inmemory_memcompress? | NO INMEMORY) LEFT_PAREN column_list RIGHT_PAREN
    ;

physical_attributes_clause
    : (
        PCTFREE pctfree=UNSIGNED_INTEGER
        | PCTUSED pctused=UNSIGNED_INTEGER
        | INITRANS inittrans=UNSIGNED_INTEGER
        | MAXTRANS maxtrans=UNSIGNED_INTEGER
        | storage_clause
        | compute_clauses
    )+
    ;

storage_clause
    : STORAGE LEFT_PAREN (
        INITIAL initial_size=size_clause
        | NEXT next_size=size_clause
        | MINEXTENTS minextents=(UNSIGNED_INTEGER | UNLIMITED)
        | MAXEXTENTS (UNSIGNED_INTEGER | UNLIMITED)
        | PCTINCREASE pctincrease=UNSIGNED_INTEGER
        | FREELISTS freelists=UNSIGNED_INTEGER
        | FREELIST GROUPS freelist_groups=UNSIGNED_INTEGER
        | OPTIMAL (size_clause | NULL_)
        | BUFFER_POOL (KEEP | RECYCLE | DEFAULT)
        | FLASH_CACHE (KEEP | NONE | DEFAULT)
        | CELL_FLASH_CACHE (KEEP | NONE | DEFAULT)
        | ENCRYPT
    )+ RIGHT_PAREN
    ;

deferred_segment_creation
    : SEGMENT CREATION (IMMEDIATE | DEFERRED)
    ;

// The second form of TABLESPACE is for tablespace sets: `TABLESPACE SET ts`.
segment_attributes_clause
    : (
        physical_attributes_clause
        | TABLESPACE (tablespace_name=id_expression | SET? identifier)
        | table_compression
        | logging_clause
    )+
    ;

// Compression without other clauses is a segment attribute.
physical_properties
    : deferred_segment_creation
    | segment_attributes_clause
    | table_compression
    | inmemory_table_clause
    | ilm_clause
    | ORGANIZATION (
        HEAP segment_attributes_clause? heap_org_table_clause
        | INDEX segment_attributes_clause? index_org_table_clause?
        | EXTERNAL external_table_clause
    )
    | EXTERNAL PARTITION ATTRIBUTES external_table_clause (REJECT LIMIT)?
    | CLUSTER cluster_name LEFT_PAREN column_name (COMMA column_name)* RIGHT_PAREN
    ;

ilm_clause
    : ILM (
        ADD POLICY ilm_policy_clause
        | (DELETE | DISABLE | ENABLE) POLICY ilm_policy_clause
        | DELETE_ALL
        | ENABLE_ALL
        | DISABLE_ALL
    )
    ;

ilm_policy_clause
    : ilm_compression_policy
    | ilm_tiering_policy
    | ilm_inmemory_policy
    ;

ilm_compression_policy
    : table_compression segment_group ilm_after_on
    | (COLUMN | ROW) STORE COMPRESS (ADVANCED | FOR QUERY) ROW AFTER ilm_time_period OF NO MODIFICATION
    ;

ilm_tiering_policy
    : TIER TO tablespace (segment_group? (ON function_name)? | READ ONLY segment_group? ilm_after_on)
    ;

ilm_after_on
    : AFTER ilm_time_period OF (NO (ACCESS | MODIFICATION) | CREATION)
    | ON function_name
    ;

segment_group
    : SEGMENT
    | GROUP
    ;

ilm_inmemory_policy
    : (SET INMEMORY inmemory_attributes? | MODIFY INMEMORY inmemory_memcompress | NO INMEMORY) SEGMENT? ilm_after_on
    ;

ilm_time_period
    : numeric (DAY | DAYS | MONTH | MONTHS | YEAR | YEARS)
    ;
