/*
 * Offers the plan commands in the bar of a script. Both buttons only start commands by name, and
 * whether real plans are on comes in with the script's state.
 */
import type { ReactNode } from "react";
import { CommandButton } from "../pieces/buttons.tsx";
import { Icon } from "../pieces/Icon.tsx";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { commandNow } from "../workspace/commands.ts";
import { shownKeys } from "../workspace/keys.ts";
import { hasRealPlans, realPlansHint } from "./realPlans.ts";
import "./plan.css";

/**
 * The buttons in a script's bar: one shows the estimated plan, the other makes runs return real plans. The latter stays visible while it is
 * on.
 */
export function PlanButtons({ connection, realPlans = false }: ScriptState): ReactNode {
    const isThere = hasRealPlans(connection);
    // The script may still have the setting after a change to a connection without real plans. It
    // then counts as off.
    const isOn = isThere && realPlans;
    // The keys stand in parentheses at the end, where the tooltip looks for them to show them
    // separately.
    const hint = `${realPlansHint(connection)} (${shownKeys("Ctrl+M")})`;
    // `data-rare` is left out while real plans are on.
    return (
        <>
            <span className="plan-button" data-rare>
                <CommandButton command="plan" icon="plan">
                    Plan
                </CommandButton>
            </span>
            {isThere && (
                <button
                    type="button"
                    className="quiet-button real-plans"
                    data-rare={!isOn || undefined}
                    aria-pressed={isOn}
                    data-hint={hint}
                    onClick={() => commandNow("realPlans")?.run()}
                >
                    {isOn && <Icon name="done" />}
                    Real plans
                </button>
            )}
        </>
    );
}
