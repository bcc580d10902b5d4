/** The URL of the compiled grammar. */
export default new URL("./mssql-99c7d333.wasm", import.meta.url).href;
