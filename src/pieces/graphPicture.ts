/** In pixels. Chromium can't paint a canvas with a longer side. */
const longestSide = 16_384;

/** Returns the whole drawing as a PNG. The styles are copied into the elements, since style sheets don't apply inside a picture. */
export async function pictureOf(drawing: SVGSVGElement, scale = 2): Promise<Blob> {
    const copy = drawing.cloneNode(true) as SVGSVGElement;
    copy.removeAttribute("style");
    copy.setAttribute("xmlns", "http://www.w3.org/2000/svg");
    const originals = drawing.querySelectorAll<SVGElement>("*");
    copy.querySelectorAll<SVGElement>("*").forEach((element, index) => {
        const { fill, stroke, strokeWidth, strokeDasharray, font, textAnchor } = getComputedStyle(originals[index]!);
        element.setAttribute(
            "style",
            `fill:${fill};stroke:${stroke};stroke-width:${strokeWidth};stroke-dasharray:${strokeDasharray};font:${font};text-anchor:${textAnchor}`,
        );
    });
    const picture = new Image();
    picture.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`;
    await picture.decode();
    const [width, height] = [drawing.width.baseVal.value, drawing.height.baseVal.value];
    const by = Math.min(scale, longestSide / width, longestSide / height);
    const canvas = new OffscreenCanvas(Math.ceil(width * by), Math.ceil(height * by));
    const context = canvas.getContext("2d")!;
    context.fillStyle = getComputedStyle(document.documentElement).backgroundColor;
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return canvas.convertToBlob();
}

export async function copyPicture(drawing: SVGSVGElement): Promise<void> {
    await navigator.clipboard.write([new ClipboardItem({ "image/png": pictureOf(drawing) })]);
}

/** Saves the drawing to the browser's downloads. */
export async function savePicture(drawing: SVGSVGElement, name: string): Promise<void> {
    const link = document.createElement("a");
    link.href = URL.createObjectURL(await pictureOf(drawing));
    link.download = `${name}.png`;
    link.click();
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
