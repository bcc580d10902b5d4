export { reservedWords as RESERVED_IDENTIFIERS } from "../../language/reservedWords.ts";
