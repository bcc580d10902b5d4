/** Where the compiled grammar lies. */
export default new URL("./mssql-98ab29c1.wasm", import.meta.url).href;
