/** Where the compiled grammar lies. */
export default new URL("./sqlite-95bf63ee.wasm", import.meta.url).href;
