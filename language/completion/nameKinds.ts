/*
 * Maps the rule and token names of each dialect's grammar to the kind of thing a name refers to
 * there. The lists are written as plain strings of names, which `kinds` turns into the sets and
 * maps that a lookup by name needs. A rule gives a kind by its position in the grammar, a token by
 * its own form, and a token marked "name" leaves the question open. The tables are built once,
 * when the module loads.
 */
import type { DialectId } from "../../grammars/dialects.ts";

/** What a name may refer to. Nothing is offered for a new name, since the user invents it. */
export type NameKind = "column" | "function" | "new" | "other" | "procedure" | "table" | "type" | "value" | "variable";

/**
 * The strings here must match the grammar's own spelling, including upper and lower case. As they
 * are plain strings, the type checker doesn't notice a rule or token that was renamed in the
 * grammar; its kind would just no longer be found.
 */
export interface NameKinds {
    /** The grammar's rules for a single name. Their content is ignored, or every keyword that can also be a name would be offered. */
    names: ReadonlySet<string>;
    /** What names refer to inside a rule, unless a nested rule is more specific. */
    rules: ReadonlyMap<string, NameKind>;
    /** What tokens other than keywords refer to. Those marked "name" may refer to anything. */
    tokens: ReadonlyMap<string, NameKind | "name">;
    /** The token of a plain name. */
    plainName: string;
}

/**
 * Turns lists by kind into a lookup by name: `{ value: "expr simpleExpr" }` becomes `expr` →
 * `value` and `simpleExpr` → `value`. Splitting at any whitespace lets a long list continue on the
 * next line. A name can have only one kind: if it were in two lists, the later one would win,
 * because a Map keeps the last value of a key.
 */
const kindOfEach = <Kind extends string>(lists: Partial<Record<Kind, string>>): Map<string, Kind> =>
    new Map(
        Object.entries<string | undefined>(lists).flatMap(([kind, list = ""]) =>
            list
                .trim()
                .split(/\s+/)
                .map((name) => [name, kind as Kind] as const),
        ),
    );

/**
 * Unlike the other lists, `names` is split at single spaces, so it has to stay on one line without
 * double spaces. Kinds that a dialect has no rule or token for can be left out of the two records.
 */
const kinds = (
    names: string,
    plainName: string,
    rules: Partial<Record<NameKind, string>>,
    tokens: Partial<Record<NameKind | "name", string>>,
): NameKinds => ({
    names: new Set(names.split(" ")),
    rules: kindOfEach(rules),
    tokens: kindOfEach(tokens),
    plainName,
});

/**
 * The same idea can need different kinds in different grammars. In MySQL, `tableRef` is a `table`
 * but `tableName` is `new`, whereas `table_name` in T-SQL is a `table`. Rules listed as a
 * dialect's names have no kind of their own here, so the kind has to come from a rule around them.
 * Each `plainName` is also among the tokens marked "name", and a new dialect needs an entry here
 * before the code compiles.
 */
export const nameKinds: Record<DialectId, NameKinds> = {
    tsql: kinds(
        "id_ simple_id id_or_string",
        "ID",
        {
            value: "expression search_condition sql_clauses",
            column: "full_column_name insert_column_id column_name_list column_name_list_with_order column_qualifier",
            table: "full_table_name table_name ddl_object table_sources delete_statement_from",
            function: `function_call built_in_functions scalar_function_name ranking_windowed_function aggregate_windowed_function
                analytic_windowed_function`,
            procedure: "func_proc_name_server_database_schema execute_body func_proc_name_database_schema func_proc_name_schema",
            type: "data_type",
            new: `column_alias as_column_alias as_table_alias table_alias common_table_expression column_definition declare_cursor
                create_table`,
        },
        {
            name: "ID SQUARE_BRACKET_ID DOUBLE_QUOTE_ID TEMP_ID",
            variable: "LOCAL_ID",
            other: "STRING DECIMAL FLOAT REAL BINARY PLACEHOLDER MONEY",
        },
    ),
    plsql: kinds(
        "identifier id_expression regular_id",
        "REGULAR_ID",
        {
            value: "expression condition concatenation unary_expression statement unit_statement",
            column: "general_element general_element_part column_name",
            table: "tableview_name",
            function: "standard_function string_function numeric_function json_function other_function",
            procedure: "routine_name procedure_name",
            type: "type_spec datatype type_name",
            new: "column_alias table_alias query_name variable_declaration parameter label_name",
        },
        {
            name: "REGULAR_ID DELIMITED_ID",
            variable: "BINDVAR",
            other: "CHAR_STRING NATIONAL_CHAR_STRING_LIT UNSIGNED_INTEGER APPROXIMATE_NUM_LIT INTRODUCER PROMPT_MESSAGE START_CMD",
        },
    ),
    plpgsql: kinds(
        "colid type_function_name colLabel bareColLabel identifier nonreservedword",
        "Identifier",
        {
            value: "a_expr c_expr stmt b_expr",
            column: "columnref indirection indirection_el attr_name attrs insert_column_item set_target columnElem columnlist index_elem",
            table: "qualified_name relation_expr",
            function: "func_name func_expr_common_subexpr",
            type: "typename simpletypename generictype",
            new: "alias_clause target_el common_table_expr columnDef relation_expr_opt_alias",
            other: "rolespec",
        },
        {
            name: "Identifier QuotedIdentifier UnicodeQuotedIdentifier",
            variable: "PARAM PLSQLVARIABLENAME",
            other: `StringConstant UnicodeEscapeStringConstant EscapeStringConstant BeginDollarStringConstant Integral Numeric BinaryIntegral
                OctalIntegral HexadecimalIntegral HexadecimalStringConstant BinaryStringConstant Operator`,
        },
    ),
    mysql: kinds(
        "identifier pureIdentifier textOrIdentifier labelIdentifier roleIdentifier lValueIdentifier",
        "IDENTIFIER",
        {
            value: "expr simpleExpr simpleStatement compoundStatement",
            column: "columnRef columnInternalRef fieldIdentifier insertIdentifier tableWild",
            table: "tableRef tableRefWithWildcard",
            function: "runtimeFunctionCall functionCall sumExpr windowFunctionCall functionRef",
            procedure: "procedureRef",
            type: "dataType",
            new: "selectAlias tableAlias commonTableExpression tableName columnName variableDeclaration label",
            variable: "userVariable",
        },
        {
            name: "IDENTIFIER BACK_TICK_QUOTED_ID",
            variable: "AT_TEXT_SUFFIX AT_SIGN_SYMBOL AT_AT_SIGN_SYMBOL",
            other: `SINGLE_QUOTED_TEXT DOUBLE_QUOTED_TEXT NCHAR_TEXT UNDERSCORE_CHARSET INT_NUMBER LONG_NUMBER ULONGLONG_NUMBER
                DECIMAL_NUMBER FLOAT_NUMBER HEX_NUMBER BIN_NUMBER PARAM_MARKER`,
        },
    ),
};
