/** Where the compiled grammar lies. */
export default new URL("./mssql-e1adb817.wasm", import.meta.url).href;
