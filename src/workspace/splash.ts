/** Uncovers the interface. Behind the fade the splash goes altogether, for its animations would run on unseen. */
export function hideSplash(): void {
    const splash = document.getElementById("splash-screen");
    if (splash && !splash.classList.contains("hidden")) {
        splash.classList.add("hidden");
        performance.mark("ready");
        setTimeout(() => {
            splash.style.display = "none";
        }, 200);
    }
}
