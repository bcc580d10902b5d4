/*
 * Connects the handlers of schema comparison, which the caller supplies, to the channels that the
 * desktop's other side calls.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { SCHEMA_COMPARE_CHANNELS, type SchemaCompareRequests } from "./requests.ts";

export function registerSchemaCompareIpcHandlers(ipc: Ipc, handlers: Handlers<SchemaCompareRequests>): void {
    ipc.handle<SchemaCompareRequests>(SCHEMA_COMPARE_CHANNELS, handlers);
}
