/** Types with the same meaning under different names. */
const canonicalTypes: Record<string, string> = {
    int: "integer",
    integer: "integer",
    bigint: "bigint",
    smallint: "smallint",
    tinyint: "tinyint",
    varchar: "varchar",
    nvarchar: "varchar",
    char: "char",
    nchar: "char",
    text: "text",
    ntext: "text",
    uuid: "uuid",
    uniqueidentifier: "uuid",
    datetime: "datetime",
    datetime2: "datetime",
    timestamp: "datetime",
    date: "date",
    bit: "boolean",
    boolean: "boolean",
    bool: "boolean",
    decimal: "decimal",
    numeric: "decimal",
    real: "float",
    float: "float",
    "double precision": "float",
};

/** The name of a column's type, used only to match columns. The back end decides how values are compared. */
export function canonicalCompareType(type: string): string {
    const name = type
        .toLowerCase()
        .replaceAll(/\([^)]*\)/g, "")
        .trim();
    return Object.hasOwn(canonicalTypes, name) ? canonicalTypes[name]! : name;
}
