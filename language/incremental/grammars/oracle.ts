/** Where the compiled grammar lies. */
export default new URL("./oracle-0367899c.wasm", import.meta.url).href;
