/** Types that hold the same under other names. */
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

/** What a column's type is called for the sake of finding its counterpart. How values are compared is the back end's business. */
export function canonicalCompareType(type: string): string {
    const name = type
        .toLowerCase()
        .replaceAll(/\([^)]*\)/g, "")
        .trim();
    return Object.hasOwn(canonicalTypes, name) ? canonicalTypes[name]! : name;
}
