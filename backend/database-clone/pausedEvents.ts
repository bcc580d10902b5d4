// Events of MySQL don't run in a clone. They would change its rows, and whatever they do in other databases would happen twice.
import { nameInSql } from "../../language/sqlNames.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

type Event = SchemaObject & { kind: "event"; definition: string };

/** The server always writes the state behind these words. */
const stateIn = /(?<= ON COMPLETION (?:NOT )?PRESERVE )(?:ENABLE|DISABLE(?: ON \w+)?)\b/;

const isEvent = (object: SchemaObject): object is Event => object.kind === "event" && "definition" in object;

export const isActiveEvent = (object: SchemaObject): object is Event =>
    isEvent(object) && stateIn.exec(object.definition)?.[0] === "ENABLE";

const withState = (event: Event, state: string): Event => ({ ...event, definition: event.definition.replace(stateIn, state) });

export const paused = (event: Event): Event => withState(event, "DISABLE");

/**
 * Returns the objects with their events in the states that they have among `others`. Otherwise, each event of a clone would seem to be
 * changed, and a script that makes the original like its clone would stop them there.
 */
export function withStatesOf(others: readonly SchemaObject[], objects: readonly SchemaObject[]): SchemaObject[] {
    const states = new Map(others.filter(isEvent).map(({ name, definition }) => [name, stateIn.exec(definition)?.[0]]));
    return objects.map((object) => (isEvent(object) ? withState(object, states.get(object.name) ?? "$&") : object));
}

export const pausedText = ({ name }: Event): string =>
    `The event ${name} is disabled in the copy, so that it doesn't run twice. To enable it: ALTER EVENT ${nameInSql("mysql", name)} ENABLE`;
