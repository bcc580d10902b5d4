/*
 * Supplies the table designer with what it can offer for an engine. A constant record holds each
 * engine's usual types as one piped string, an optional catalog query and a transaction flag.
 * designerOffers splits the string, runs the query through the caller's `ask` and puts the
 * server's own types after the usual ones. isTransactional reads the same record without asking
 * the server, so it answers at once.
 */
import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { DesignerOffers } from "./designTypes.ts";

interface Offered {
    /** The usual types come first. The sizes are examples for the user to change. */
    types: string;
    /** Asks for types that only this server has, or that its users have defined. */
    asked?: string;
    /**
     * False for MySQL and Oracle, which commit implicitly around statements such as ALTER TABLE,
     * so a rollback can't undo the earlier steps of a save.
     */
    isTransactional: boolean;
}

/**
 * A new engine must get an entry here, or the Record type fails to compile. Types are separated by
 * pipes, so no type may contain one. The line breaks inside the strings are harmless because each
 * piece is trimmed.
 */
const offered: Record<EngineId, Offered> = {
    pgsql: {
        types: `integer|bigint|smallint|numeric(12,2)|numeric|double precision|real|text|character varying(100)|character(1)|boolean|date
            |timestamp with time zone|timestamp without time zone|time without time zone|interval|uuid|jsonb|json|bytea|inet|cidr|macaddr|xml|money
            |bit(8)|bit varying(64)|text[]|integer[]|point|line|lseg|box|path|polygon|circle|int4range|int8range|numrange|tsrange|tstzrange|daterange
            |tsvector|tsquery`,
        asked: `select format_type(t.oid, null) from pg_type t join pg_namespace n on n.oid = t.typnamespace left join pg_class c on c.oid = t.typrelid
            where n.nspname !~ '^pg_' and n.nspname <> 'information_schema' and (t.typtype in ('b', 'd', 'e', 'r') or c.relkind = 'c')
                and t.typcategory <> 'A' order by 1`,
        isTransactional: true,
    },
    mysql: {
        types: `int|bigint|smallint|tinyint|mediumint|int unsigned|bigint unsigned|decimal(12,2)|double|float|varchar(100)|char(1)|text|mediumtext
            |longtext|tinytext|date|datetime|datetime(6)|timestamp|time|year|tinyint(1)|enum('a','b')|set('a','b')|json|binary(16)|varbinary(100)|blob
            |mediumblob|longblob|tinyblob|bit(1)|geometry|point|linestring|polygon|multipoint|multilinestring|multipolygon|geometrycollection`,
        asked: `select t.name from (select 'uuid' as name union select 'inet4' union select 'inet6') t where version() like '%mariadb%'`,
        isTransactional: false,
    },
    sqlite: { types: "INTEGER|REAL|TEXT|BLOB|NUMERIC|ANY", isTransactional: true },
    mssql: {
        types: `int|bigint|smallint|tinyint|bit|decimal(12,2)|numeric(12,2)|money|smallmoney|float|real|nvarchar(100)|nvarchar(max)|varchar(100)
            |varchar(max)|nchar(10)|char(10)|date|datetime2(7)|datetimeoffset(7)|datetime|smalldatetime|time(7)|uniqueidentifier|varbinary(100)
            |varbinary(max)|binary(16)|xml|rowversion|sql_variant|hierarchyid|geometry|geography`,
        asked: `SELECT QUOTENAME(s.name) + '.' + QUOTENAME(y.name) FROM sys.types AS y JOIN sys.schemas AS s ON s.schema_id = y.schema_id
            WHERE y.is_user_defined = 1 AND y.is_table_type = 0 ORDER BY s.name, y.name`,
        isTransactional: true,
    },
    oracle: {
        types: `NUMBER|NUMBER(10)|NUMBER(12,2)|INTEGER|VARCHAR2(100 CHAR)|VARCHAR2(100 BYTE)|NVARCHAR2(100)|CHAR(1 CHAR)|NCHAR(1)|CLOB|NCLOB|DATE
            |TIMESTAMP(6)|TIMESTAMP(6) WITH TIME ZONE|TIMESTAMP(6) WITH LOCAL TIME ZONE|INTERVAL DAY(2) TO SECOND(6)|INTERVAL YEAR(2) TO MONTH
            |BINARY_DOUBLE|BINARY_FLOAT|FLOAT(126)|RAW(16)|BLOB|BFILE|ROWID|XMLTYPE`,
        asked: "select t.owner || '.' || t.type_name from all_types t where t.owner = sys_context('USERENV', 'CURRENT_SCHEMA') order by t.type_name",
        isTransactional: false,
    },
};

export const isTransactional = (engine: EngineId): boolean => offered[engine].isTransactional;

export async function designerOffers(engine: EngineId, ask: AskRows): Promise<DesignerOffers> {
    // Inside this function the destructured flag hides the exported function of the same name.
    const { types, asked, isTransactional } = offered[engine];
    // A login that can't see these types can still enter their names.
    const rows = asked ? await ask({ text: asked, readsCatalog: true }).catch(() => []) : [];
    // Splitting `date`, a line break and `|timestamp` leaves spaces after `date`, which trim
    // removes. From each row only the first column is read, so a query in `asked` must select the
    // type's name first. Names that occur in both lists aren't merged.
    return {
        engine,
        types: [...types.split("|").map((type) => type.trim()), ...rows.map(([type]) => String(type))],
        valuesFrom: ["nothing", "default", "identity", "expression"],
        isTransactional,
    };
}
