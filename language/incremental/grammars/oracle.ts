/** Where the compiled grammar lies. */
export default new URL("./oracle-b8dd9cbf.wasm", import.meta.url).href;
