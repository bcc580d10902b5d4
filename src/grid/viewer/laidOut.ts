/*
 * Picks the JSON or XML formatter by form, for direct calls and the worker alike.
 */
import { reindentJson } from "./reindentJson.ts";
import { reindentXml } from "./reindentXml.ts";

export interface LayoutQuestion {
    form: "json" | "xml";
    text: string;
}

export const laidOut = ({ form, text }: LayoutQuestion): string => (form === "json" ? reindentJson(text) : reindentXml(text));
