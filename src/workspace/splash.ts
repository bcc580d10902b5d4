/** Reveals the interface. The splash is removed after it has faded, since its animations would continue unseen. */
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
