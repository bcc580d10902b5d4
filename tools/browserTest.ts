import { chromium, type Browser, type Page } from "playwright-core";
import { findBrowser } from "../desktop/browser.ts";

/** Chromium uses only the last such list, so this one includes the features that Playwright disables itself. */
const needless = [
    "AvoidUnnecessaryBeforeUnloadCheckSync",
    "DestroyProfileOnBrowserClose",
    "HttpsUpgrades",
    "HttpsFirstBalancedModeAutoEnable",
    "LensOverlay",
    "MediaRouter",
    "PaintHolding",
    "SuppressFullscreenFromUnfocusedView",
    "ThirdPartyStoragePartitioning",
    "AvoidCorsURLLoaderRestartOnRedirect",
    "TcpPortRandomizationWin",
    "OptimizationHints",
    "NetworkTimeServiceQuerying",
    "AimEnabled",
    "PreconnectToSearch",
    // The invisible address bar has pages of its own, which cost each window two seconds of CPU time.
    "WebUIOmniboxPopup",
    "WebUIOmniboxAimPopup",
    "WebUIOmniboxFullPopup",
];

export function launchBrowser(): Promise<Browser> {
    const executablePath = findBrowser();
    if (executablePath === undefined) {
        throw new Error("These tests need a Chromium-based browser. Set PELQUIN_BROWSER to its path.");
    }
    return chromium.launch({ executablePath, args: [`--disable-features=${needless.join(",")}`] });
}

/** The colours (#rrggbb) of points of the page as it is painted now. */
export async function paintedColours(page: Page, points: [x: number, y: number][]): Promise<string[]> {
    const picture = (await page.screenshot()).toString("base64");
    const blank = await page.context().newPage();
    try {
        return await blank.evaluate(
            async ({ picture, points }) => {
                const bytes = Uint8Array.from(atob(picture), (character) => character.codePointAt(0)!);
                const image = await createImageBitmap(new Blob([bytes]));
                const canvas = new OffscreenCanvas(image.width, image.height).getContext("2d")!;
                canvas.drawImage(image, 0, 0);
                return points.map(
                    ([x, y]) =>
                        `#${[...canvas.getImageData(x, y, 1, 1).data]
                            .slice(0, 3)
                            .map((part) => part.toString(16).padStart(2, "0"))
                            .join("")}`,
                );
            },
            { picture, points },
        );
    } finally {
        await blank.close();
    }
}
