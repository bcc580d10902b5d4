/*
 * Draws a select for the access, where the empty option stands for undefined in both directions.
 * On a read-only place the ask option is missing, so a stored ask is shown as read, without
 * calling choose to change the stored value.
 */
import type { ReactNode } from "react";
import type { AssistantAccess } from "../../backend/connections/savedConnection.ts";

interface Props {
    id?: string;
    label?: string;
    access: AssistantAccess | undefined;
    /** Whether nobody may change anything there. */
    readOnly: boolean | undefined;
    choose: (access: AssistantAccess | undefined) => void;
}

/** The access setting of a connection or an account. */
export const AccessChoice = ({ id, label, access, readOnly, choose }: Props): ReactNode => (
    <select
        id={id}
        className="field"
        aria-label={label}
        value={readOnly && access ? "read" : (access ?? "")}
        onChange={({ target }) => choose((target.value || undefined) as AssistantAccess | undefined)}
    >
        <option value="">No assistant</option>
        <option value="read">Reads</option>
        {!readOnly && <option value="ask">Reads, asks before it changes</option>}
    </select>
);
