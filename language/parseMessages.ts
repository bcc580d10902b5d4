import type { ScriptError } from "../grammars/common/parse.ts";
import type { ScopedDeclarations } from "./tsql/declarations/records.ts";

/** What the window asks of the parse worker. */
export type Question = { ask: "errors" } | { ask: "declarations"; offset: number };

export interface ParseRequest {
    id: number;
    document: string;
    /** Missing when the worker has the newest text already. */
    text: string | undefined;
    question: Question;
}

export interface CloseRequest {
    document: string;
    close: true;
}

export interface ParseReply {
    id: number;
    /** Null for a text that has been overtaken; missing while the worker is still at it. */
    answer?: ScriptError[] | ScopedDeclarations | null;
}
