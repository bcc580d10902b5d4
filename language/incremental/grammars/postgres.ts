/** The URL of the compiled grammar. */
export default new URL("./postgres-86ff68cd.wasm", import.meta.url).href;
