import { useLayoutEffect, useRef, type ReactNode } from "react";
import { useAppStore } from "../stores/appStore.ts";
import { codeLook, editorOptions } from "./editorOptions.ts";
import { followTheme } from "./editorTheme.ts";
import { monaco } from "./monaco.ts";
import { makeShownText, type TextLanguage } from "./shownText.ts";

interface Props {
    before: string;
    after: string;
    language: TextLanguage;
    /** For those who hear the window: what the two texts are. */
    label: string;
    /** From this width on the texts stand side by side. */
    wideFrom?: number;
}

/** In milliseconds; what is not compared until then counts as one difference. */
const longestComparison = 10_000;

followTheme();

export default function TextComparison({ before, after, language, label, wideFrom = 840 }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const comparison = monaco.editor.createDiffEditor(host.current!, {
            ...editorOptions,
            ...codeLook(useAppStore.getState()),
            readOnly: true,
            domReadOnly: true,
            renderSideBySideInlineBreakpoint: wideFrom,
            hideUnchangedRegions: { enabled: true, contextLineCount: 3 },
            // What hasn't changed is folded away, so the differences need no picture of their places.
            renderOverviewRuler: false,
            lineDecorationsWidth: 12,
            renderMarginRevertIcon: false,
            renderGutterMenu: false,
            maxComputationTime: longestComparison,
        });
        // The editor that was made last makes the tooltips of them all, lists of suggestions among them. One within a comparison can't do
        // so any more once the comparison is gone.
        monaco.editor.create(document.createElement("div"), { model: null }).dispose();
        const original = makeShownText(before, language);
        const modified = makeShownText(after, language);
        // Its own one would go on comparing texts that are gone.
        const view = comparison.createViewModel({ original, modified });
        comparison.setModel(view);
        // Names given with the other options are lost when the comparison arranges its two sides.
        comparison.getOriginalEditor().updateOptions({ ariaLabel: `${label}, before` });
        comparison.getModifiedEditor().updateOptions({ ariaLabel: `${label}, after` });
        return () => {
            // First, for it needs its texts to the end.
            comparison.dispose();
            view.dispose();
            original.dispose();
            modified.dispose();
        };
    }, [before, after, language, label, wideFrom]);
    return <div className="shown-text monaco-component" ref={host} />;
}
