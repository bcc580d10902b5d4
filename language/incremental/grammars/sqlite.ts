/** The URL of the compiled grammar. */
export default new URL("./sqlite-95bf63ee.wasm", import.meta.url).href;
