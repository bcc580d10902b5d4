import type { ReactNode } from "react";
import type { EngineId } from "../../language/engines.ts";
import { Icon } from "../pieces/Icon.tsx";
import { tell } from "../pieces/toasts.tsx";
import { readOnlyLogin } from "./readOnlyLogin.ts";

interface Props {
    engine: EngineId;
    database: string | undefined;
    /** Why the user should create such a login. */
    children: ReactNode;
}

/** Shows the statements that create a read-only login, with a button to copy them. */
export function LoginScript({ engine, database, children }: Props): ReactNode {
    const sql = readOnlyLogin(engine, database);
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
