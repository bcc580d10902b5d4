/** Each module's default export is the URL of a compiled grammar. */
export const grammarLocators = {
    mssql: () => import("./mssql.ts"),
    mysql: () => import("./mysql.ts"),
    oracle: () => import("./oracle.ts"),
    postgres: () => import("./postgres.ts"),
    sqlite: () => import("./sqlite.ts"),
};

export type Dialect = keyof typeof grammarLocators;
