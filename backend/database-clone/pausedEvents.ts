// Events of MySQL don't run in a clone. They would change its rows, and whatever they do in other databases would happen twice.
import { nameInSql } from "../../language/sqlNames.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

type Event = SchemaObject & { kind: "event"; definition: string };

/** The server always writes the state behind these words. */
const state = /( ON COMPLETION (?:NOT )?PRESERVE) ENABLE\b/;

export const isActiveEvent = (object: SchemaObject): object is Event =>
    object.kind === "event" && "definition" in object && state.test(object.definition);

export const paused = (event: Event): Event => ({ ...event, definition: event.definition.replace(state, "$1 DISABLE") });

export const pausedText = ({ name }: Event): string =>
    `The event ${name} is disabled in the copy, so that it doesn't run twice. To enable it: ALTER EVENT ${nameInSql("mysql", name)} ENABLE`;
