/** Where the compiled grammar lies. */
export default new URL("./oracle-73016a3f.wasm", import.meta.url).href;
