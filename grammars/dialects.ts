import type { ParsedScript } from "./common/parse.ts";

export interface ParseOptions {
    /** The grammar rule to start with; by default that of a complete script. */
    rule?: string;
    /** Settings that only some dialects have, such as the server's version. */
    [setting: string]: string | undefined;
}

export interface Dialect {
    parse: (text: string, options?: ParseOptions) => ParsedScript;
    ruleNames: readonly string[];
}

/** All dialects by the names of their folders. Each is loaded on first use. */
export const dialects = {
    tsql: async (): Promise<Dialect> => (await import("./tsql/tsqlDialect.ts")).tsqlDialect,
    plsql: async (): Promise<Dialect> => (await import("./plsql/plsqlDialect.ts")).plsqlDialect,
    plpgsql: async (): Promise<Dialect> => (await import("./plpgsql/plpgsqlDialect.ts")).plpgsqlDialect,
    mysql: async (): Promise<Dialect> => (await import("./mysql/mysqlDialect.ts")).mysqlDialect,
};

export type DialectId = keyof typeof dialects;
