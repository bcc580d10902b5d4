/** Where the compiled grammar lies. */
export default new URL("./mysql-785e7767.wasm", import.meta.url).href;
