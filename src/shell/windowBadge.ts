/*
 * Marks the page's title and icon while there is a badge, and takes both marks away when the badge
 * is null. The first call keeps the address of the icon as it was, and marked icons are drawn from
 * that one.
 */
import type { DockBadge } from "../../desktop/shellRequests.ts";

const size = 64;
const mark = "● ";

async function markedIcon(address: string): Promise<string> {
    const icon = new Image(size, size);
    icon.src = address;
    // Drawn before it is decoded, the icon could be missing from the canvas, with the dot alone on
    // it.
    await icon.decode();
    const canvas = document.createElement("canvas");
    canvas.width = size;
    canvas.height = size;
    const context = canvas.getContext("2d")!;
    context.drawImage(icon, 0, 0, size, size);
    context.beginPath();
    context.arc(size * 0.76, size * 0.24, size * 0.22, 0, 2 * Math.PI);
    context.fillStyle = "#e5484d";
    context.fill();
    context.lineWidth = size * 0.06;
    context.strokeStyle = "#ffffff";
    context.stroke();
    return canvas.toDataURL();
}

let plainIcon: string | undefined;

/** Shows the window's badge in its icon and its title, the only places that a browser's window has for it. */
export async function showWindowBadge(badge: DockBadge): Promise<void> {
    const link = document.querySelector<HTMLLinkElement>("link[rel=icon]")!;
    plainIcon ??= link.href;
    // Without this, a second badge in a row would put a second mark before the title.
    const title = document.title.replace(mark, "");
    document.title = badge === null ? title : mark + title;
    link.href = badge === null ? plainIcon : await markedIcon(plainIcon);
}
