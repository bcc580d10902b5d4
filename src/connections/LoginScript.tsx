import type { ReactNode } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { Icon } from "../pieces/Icon.tsx";
import { tell } from "../pieces/toasts.tsx";
import { readOnlyLogin } from "./readOnlyLogin.ts";

interface Props {
    connection: Pick<SavedConnection, "engine" | "database" | "host">;
    /** Why the user should create such a login. */
    children: ReactNode;
}

/** Shows the statements that create a read-only login, with a button to copy them. */
export function LoginScript({ connection, children }: Props): ReactNode {
    const sql = readOnlyLogin(connection);
    const copy = async (): Promise<void> => {
        await navigator.clipboard.writeText(sql!);
        tell("Statements copied.");
    };
    return (
        <div className="read-only-login">
            <small>{children}</small>
            {sql !== undefined && (
                <>
                    <pre className="sql-box">{sql}</pre>
                    <button type="button" className="plain-button" onClick={() => void copy()}>
                        <Icon name="copy" />
                        Copy the statements
                    </button>
                </>
            )}
        </div>
    );
}
