// Words of MySQL and MariaDB that may appear before a bracket.
const words = (list: string): ReadonlySet<string> => new Set(list.trim().split(/\s+/));

/** Reserved words, which no function can have as its name. */
export const reserved = words(`
    all and as between bigint binary by case char character check convert cross dec decimal distinct distinctrow div double else elseif except
    exists explain float for force from fulltext group having if ignore in index inner insert int integer intersect interval into is join key
    left like limit match mod natural not null numeric on or order outer over partition precision procedure range recursive regexp repeat
    replace return right rlike rows select set smallint straight_join table then tinyint to union unique unsigned use using values varbinary
    varchar when where while with xor`);

/** Other words of the grammar that may appear before a bracket. */
export const grammar = words(
    "against any bit columns cube datetime lateral minus nvarchar of offset rollup row some time timestamp value window year",
);

/**
 * The servers' own functions that only compute from their arguments or describe the session. Functions that a new version adds are a reason
 * to ask.
 */
export const computing = words(`
    abs acos adddate addtime add_months aes_decrypt aes_encrypt any_value ascii asin atan atan2 avg bin bin_to_uuid bit_and bit_count bit_length
    bit_or bit_xor cast ceil
    ceiling char character_length char_length charset chr coalesce coercibility collation column_check column_exists column_get column_json
    column_list compress concat concat_ws connection_id conv convert convert_tz cos cot count crc32 crc32c cume_dist curdate current_date
    current_role current_time current_timestamp current_user curtime database date datediff date_add date_format date_sub day dayname dayofmonth
    dayofweek dayofyear default degrees dense_rank elt exp export_set extract extractvalue field find_in_set first_value floor format format_bytes
    format_pico_time found_rows from_base64 from_days from_unixtime get_format greatest group_concat grouping hex hour icu_version if ifnull inet6_aton
    inet6_ntoa inet_aton inet_ntoa insert instr interval is_uuid isnull lag last_day last_insert_id last_value lastval lcase lead least left length
    lengthb ln localtime localtimestamp locate log log10 log2 lower lpad ltrim makedate maketime make_set max md5 median microsecond mid min
    minute mod month monthname name_const natural_sort_key now nth_value ntile nullif nvl nvl2 oct octet_length ord percentile_cont
    percentile_disc percent_rank period_add period_diff pi position pow power ps_current_thread_id ps_thread_id quarter quote radians rand random_bytes rank regexp_instr
    regexp_like regexp_replace regexp_substr repeat replace reverse right round row_count row_number rpad rtrim schema second sec_to_time
    session_user sformat sha sha1 sha2 sign sin sleep soundex space sqrt statement_digest statement_digest_text std stddev stddev_pop stddev_samp strcmp str_to_date subdate substr
    substring substring_index subtime sum sysdate system_user sys_guid tan time timediff timestamp timestampadd timestampdiff time_format
    time_to_sec to_base64 to_char to_days to_seconds to_vector trim trunc truncate ucase uncompress uncompressed_length unhex unix_timestamp updatexml upper
    user utc_date utc_time utc_timestamp uuid uuid_short uuid_to_bin uuid_v4 uuid_v7 values variance var_pop var_samp version week weekday
    weekofyear weight_string year yearweek is_ipv4 is_ipv4_compat is_ipv4_mapped is_ipv6 point linestring polygon multipoint multilinestring multipolygon geometrycollection geomcollection
    json_array json_arrayagg json_array_append json_array_insert json_array_intersect json_compact json_contains json_contains_path json_depth
    json_detailed json_equals json_exists json_extract json_insert json_key_value json_keys json_length json_loose json_merge json_merge_patch
    json_merge_preserve json_normalize json_object json_objectagg json_object_filter_keys json_object_to_array json_overlaps json_pretty
    json_query json_quote json_remove json_replace json_schema_valid json_schema_validation_report json_search json_set json_storage_free
    json_storage_size json_table json_type json_unquote json_valid json_value mbrcontains mbrcoveredby mbrcovers mbrdisjoint mbrequal mbrequals
    mbrintersects mbroverlaps mbrtouches mbrwithin st_area st_asbinary st_asgeojson st_astext st_aswkb st_aswkt st_boundary st_buffer st_centroid
    st_collect st_contains st_convexhull st_crosses st_difference st_dimension st_disjoint st_distance st_distance_sphere st_endpoint st_envelope
    st_equals st_exteriorring st_frechetdistance st_geohash st_geomcollfromtext st_geomcollfromwkb st_geometrycollectionfromtext
    st_geometrycollectionfromwkb st_geometryfromtext st_geometryfromwkb st_geometryn st_geometrytype st_geomfromgeojson st_geomfromtext
    st_geomfromwkb st_hausdorffdistance st_interiorringn st_intersection st_intersects st_isclosed st_isempty st_isring st_issimple st_isvalid
    st_latfromgeohash st_latitude st_length st_linefromtext st_linefromwkb st_lineinterpolatepoint st_lineinterpolatepoints st_linestringfromtext
    st_linestringfromwkb st_longfromgeohash st_longitude st_makeenvelope st_mlinefromtext st_mlinefromwkb st_mpointfromtext st_mpointfromwkb
    st_mpolyfromtext st_mpolyfromwkb st_multilinestringfromtext st_multilinestringfromwkb st_multipointfromtext st_multipointfromwkb
    st_multipolygonfromtext st_multipolygonfromwkb st_numgeometries st_numinteriorring st_numinteriorrings st_numpoints st_overlaps
    st_pointatdistance st_pointfromgeohash st_pointfromtext st_pointfromwkb st_pointn st_pointonsurface st_polyfromtext st_polyfromwkb
    st_polygonfromtext st_polygonfromwkb st_relate st_simplify st_srid st_startpoint st_swapxy st_symdifference st_touches st_transform st_union
    st_validate st_within st_x st_y string_to_vector vec_distance vec_distance_cosine vec_distance_euclidean vec_fromtext vec_totext vector_dim
    vector_to_string`);
