/** Where the compiled grammar lies. */
export default new URL("./sqlite-8673c331.wasm", import.meta.url).href;
