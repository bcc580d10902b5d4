import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { MenuItem } from "../pieces/menus.tsx";
import { Badge, EngineSign } from "../pieces/Signs.tsx";

/** Returns a menu entry for a connection, which can be found by typing its name. */
export const connectionItem = ({ engine, name, production }: SavedConnection): Pick<MenuItem, "label" | "typed"> => ({
    label: (
        <>
            <EngineSign engine={engine} /> {name}
            {production && <Badge kind="error">Production</Badge>}
        </>
    ),
    typed: name,
});
