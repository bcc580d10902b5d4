import { quoteIdentifier } from "../identifierQuoting.ts";

export const quoteBacktickIdentifier = (name: string): string => quoteIdentifier(name, "`");
