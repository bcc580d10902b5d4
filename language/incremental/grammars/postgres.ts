/** Where the compiled grammar lies. */
export default new URL("./postgres-86ff68cd.wasm", import.meta.url).href;
