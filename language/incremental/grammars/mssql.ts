/** Where the compiled grammar lies. */
export default new URL("./mssql-2284cfbc.wasm", import.meta.url).href;
