/** A piece of the script, in UTF-16 units. A position at either end counts as inside. */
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
    /** As written; empty when there is none. */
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
    /** Missing when the column is computed. */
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

/** What a script, or a place in it, has of each kind. */
export interface ScopedDeclarations {
    variables: VariableDeclRecord[];
    cursors: CursorDeclRecord[];
    tableVariables: TableVariableDeclRecord[];
}
