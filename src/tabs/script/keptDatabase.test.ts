import { expect, test } from "vitest";
import { CONNECTION_CHANNELS, type ConnectionRequests } from "../../../backend/connections/requests.ts";
import type { SavedConnection } from "../../../backend/connections/savedConnection.ts";
import { openBackend } from "../../../tools/backendTest.ts";
import { backend } from "../../backend/index.ts";
import { useConnectionStore } from "../../connections/connectionStore.ts";
import { useMetaInfoStore, type KnownDatabase } from "../../metaInfo/metaInfoStore.ts";
import { keepSchema } from "./keptDatabase.ts";

/**
 * Describes a schema by its tables. Called without names, it gives one that is known to be empty.
 */
const known = (...names: string[]): KnownDatabase => ({
    provenance: { stamp: 1, source: "catalog", at: 0 },
    isReading: false,
    names: names.map((name) => ({ kind: "table", schema: "ANN", name, signature: "" })),
    objects: new Map(),
});

test("an Oracle user who leaves an empty schema starts in the other one from then on, unless the connection has a schema", async () => {
    const saved: SavedConnection[] = [];
    const end = await openBackend(backend, (ipc) =>
        ipc.handle<Pick<ConnectionRequests, "save">>(CONNECTION_CHANNELS, { save: (connection) => void saved.push(connection) }),
    );
    const connections: SavedConnection[] = [
        { id: "new", engine: "oracle", name: "A" },
        { id: "used", engine: "oracle", name: "B" },
        { id: "set", engine: "oracle", name: "C", schema: "HR" },
        { id: "other", engine: "mysql", name: "D" },
    ];
    useConnectionStore.setState({ connections });
    // The keys are the JSON text of connection id and schema, such as `["new","ANN"]`. Only "used"
    // has a table in ANN.
    useMetaInfoStore.setState({
        databases: new Map(connections.map(({ id }) => [JSON.stringify([id, "ANN"]), known(...(id === "used" ? ["ORDERS"] : []))])),
    });
    for (const { id } of connections) {
        await keepSchema(id, "ANN", "APP");
    }
    // The others each miss one condition: "used" leaves a schema with a table, "set" already has
    // HR, and "other" is not Oracle.
    expect(saved).toEqual([{ ...connections[0], schema: "APP" }]);
    await end();
});
