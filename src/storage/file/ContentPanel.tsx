/*
 * Shows the panel for the selected content: its name, the tools, the button for the next step with
 * its explanation, and a reader for the content itself. What can be done is decided by stepOf and
 * toolsOf, from the same properties that the panel receives; the panel only displays it. A step or
 * tool with a reason in why is disabled and shows that reason as its hint.
 */
import { useState, type ReactNode } from "react";
import { Icon } from "../../pieces/Icon.tsx";
import { keepFree } from "../../pieces/toasts.tsx";
import { ContentReader } from "./ContentReader.tsx";
import { stepOf, toolsOf, type ContentGiven, type Step } from "./contentSteps.ts";
import { contentName } from "./contentWords.ts";

/** Disabled while its action is running, so that nothing is done twice. */
function StepButton({ step, isNext }: { step: Step; isNext: boolean }): ReactNode {
    // Each button has its own state, which lasts from the click until the step's promise has
    // resolved. The tools in the panel's head aren't covered by it.
    const [isBusy, setBusy] = useState(false);
    const run = async (): Promise<void> => {
        setBusy(true);
        await step.run();
        setBusy(false);
    };
    // While the step is running, its hint replaces the reason in why.
    return (
        <button
            type="button"
            className={isNext ? "push-button" : "plain-button"}
            disabled={isBusy || step.why !== undefined}
            data-hint={isBusy ? "The service is working on it" : step.why}
            onClick={() => void run()}
        >
            {step.button}
        </button>
    );
}

/** Describes the selected content and what will happen to it. */
export function ContentPanel(given: ContentGiven): ReactNode {
    const { place, contents, content, isRead } = given;
    const { deleted, isCurrent, tier } = content;
    // There may be no step. The button is then left out, and a sentence about files in shares
    // takes the place of the step's text.
    const step = stepOf(given);
    // The reader appears only for content that can be read as it is: deleted content has to be
    // restored first, and the service doesn't hand out archived blobs until they are moved to
    // another tier. It also gets the current version, if the list has one, next to the selected
    // one.
    return (
        <section ref={keepFree} className="panel content-panel" data-region="panel" aria-label="The chosen content">
            <div className="panel-head">
                <h2>
                    {contentName(content)}
                    {deleted && ", deleted"}
                </h2>
                <span className="push" />
                {toolsOf(given).map(({ icon, label, why, run }) => (
                    // If there isn't enough room, only the icon is shown.
                    <button
                        key={icon}
                        type="button"
                        className="quiet-button"
                        aria-label={label}
                        disabled={why !== undefined}
                        data-hint={why ?? label}
                        onClick={run}
                    >
                        <Icon name={icon} />
                        <span>{label}</span>
                    </button>
                ))}
                {step && <StepButton step={step} isNext={!isCurrent} />}
            </div>
            <p className="content-step">{step?.text ?? "The service keeps no earlier versions of single files in shares."}</p>
            {isRead && !deleted && tier !== "Archive" && (
                <ContentReader place={place} content={content} present={contents.find((one) => one.isCurrent)} />
            )}
        </section>
    );
}
