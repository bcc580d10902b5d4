/** Where the compiled grammar lies. */
export default new URL("./postgres-604feeff.wasm", import.meta.url).href;
