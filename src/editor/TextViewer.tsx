import { useLayoutEffect, useRef, type ReactNode } from "react";
import { offerMenu } from "./editorMenu.ts";
import { borrowEditor, giveBackEditor } from "./editorPool.ts";
import { makeShownText, type TextLanguage } from "./shownText.ts";

interface Props {
    text: string;
    language: TextLanguage;
    /** For those who hear the window. */
    label: string;
}

export default function TextViewer({ text, language, label }: Props): ReactNode {
    const host = useRef<HTMLDivElement>(null);
    useLayoutEffect(() => {
        const model = makeShownText(text, language);
        const editor = borrowEditor(host.current!, {
            ariaLabel: label,
            readOnly: true,
            domReadOnly: true,
            renderLineHighlight: "none",
            wordWrap: "on",
        });
        editor.setModel(model);
        const menu = offerMenu(editor, () => []);
        return () => {
            menu.dispose();
            giveBackEditor(editor);
            model.dispose();
        };
    }, [text, language, label]);
    return <div className="shown-text" ref={host} />;
}
