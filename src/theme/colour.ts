/** Red, green and blue from 0 to 255. */
type Rgb = [number, number, number];

const rgbOf = (colour: string): Rgb => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16)) as Rgb;
const hexOf = (rgb: Rgb): string => `#${rgb.map((part) => Math.round(part).toString(16).padStart(2, "0")).join("")}`;

function luminance(colour: string): number {
    const [red, green, blue] = rgbOf(colour).map((part) => {
        const share = part / 255;
        return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    }) as Rgb;
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The contrast from 1 (no difference) to 21 (black on white), as in the web's accessibility guidelines. */
export function contrast(one: string, other: string): number {
    const [darker, lighter] = [luminance(one), luminance(other)].toSorted((a, b) => a - b) as [number, number];
    return (lighter + 0.05) / (darker + 0.05);
}

/** A share of 0 returns the first colour, 1 the second. */
export function mix(one: string, other: string, share: number): string {
    const [from, to] = [rgbOf(one), rgbOf(other)];
    return hexOf(from.map((part, index) => part + (to[index]! - part) * share) as Rgb);
}

/** Returns the colour, or the nearest shade that is readable on all the backgrounds. */
export function readable(colour: string, backgrounds: string[], least = 4.5): string {
    const end = luminance(backgrounds[0]!) > 0.18 ? "#000000" : "#ffffff";
    for (let share = 0; share < 1; share += 0.05) {
        const shade = mix(colour, end, share);
        if (backgrounds.every((background) => contrast(shade, background) >= least)) {
            return shade;
        }
    }
    return end;
}
