/** Where the compiled grammar lies. */
export default new URL("./postgres-77e0898a.wasm", import.meta.url).href;
