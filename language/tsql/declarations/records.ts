/** A range of the script, in UTF-16 units. Both ends count as inside. */
export interface OffsetRange {
    startOffset: number;
    endOffset: number;
}

interface Declaration {
    /** As written, with its at sign if it has one. */
    name: string;
    declRange: OffsetRange;
    visibleAt: OffsetRange;
}

export interface VariableDeclRecord extends Declaration {
    kind: "variable-decl";
    /** As written; empty without a type. */
    typeText: string;
}

export interface CursorDeclOptions {
    scope?: "local" | "global";
    scroll?: "forward_only" | "scroll";
    type?: "static" | "keyset" | "dynamic" | "fast_forward";
    access?: "read_only" | "scroll_locks" | "optimistic";
}

export interface CursorDeclRecord extends Declaration {
    kind: "cursor-decl";
    options: CursorDeclOptions;
    forSelectRange: OffsetRange;
}

export interface TableColumn {
    name: string;
    /** Missing for computed columns. */
    typeText?: string;
}

export interface TableConstraintSpan {
    kind: "pk" | "unique" | "check" | "fk" | "default" | "connection" | "index";
    range: OffsetRange;
}

export interface TableVariableDeclRecord extends Declaration {
    kind: "table-variable-decl";
    columns: TableColumn[];
    constraints?: TableConstraintSpan[];
}

/** The declarations in a script, or those visible at a position. */
export interface ScopedDeclarations {
    variables: VariableDeclRecord[];
    cursors: CursorDeclRecord[];
    tableVariables: TableVariableDeclRecord[];
}
