/** The first thing a user sees: a card that says that the program is on its way. */
import { readFileSync } from 'node:fs';
import { getDesktop, state } from './state.ts';

export function createSplashWindow(iconPath: string): void {
  const splash = getDesktop().open({
    route: 'splash',
    title: 'مورفان | Morvane',
    width: 420,
    height: 286,
    backdrop: 'transparent',
    resizable: false,
    listed: false,
    bridge: false,
  });
  state.splashWindow = splash;
  splash.loadDocument(buildSplashPage(iconPath));
  splash.on('loaded', () => splash.show());
  splash.on('closed', () => (state.splashWindow = null));
}

export const closeSplashWindow = (): void => state.splashWindow?.close();

function buildSplashPage(iconPath: string): string {
  return `<!doctype html>
<html lang="ar" dir="rtl" translate="no">
<head>
<meta charset="utf-8">
<meta name="color-scheme" content="light">
<title>مورفان | Morvane</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-items: center; overflow: hidden; user-select: none;
    font: 13px/1.55 "Segoe UI", Tahoma, Arial, "IBM Plex Sans Arabic", "Noto Sans Arabic", sans-serif; color: #10262d; }
  main { box-sizing: border-box; width: 396px; height: 258px; display: flex; flex-direction: column; overflow: hidden;
    background: #ffffff; border: 1px solid #cfe0e5; border-radius: 10px; animation: appear 260ms ease-out; }
  header { box-sizing: border-box; height: 82px; padding: 0 24px; display: flex; align-items: center; gap: 14px;
    background: #0f3641; color: #ffffff; }
  header p { margin: 0; font-size: 11px; text-align: end; letter-spacing: 0.08em; color: #a9c4cc; }
  h1 { margin: 0; font-size: 20px; line-height: 1.4; font-weight: 600; }
  section { flex: 1; padding: 0 24px; display: flex; flex-direction: column; justify-content: center; gap: 20px; }
  section div { padding: 12px 16px; background: #f4f7f8; border-radius: 6px; }
  section p { margin: 0; color: #42575f; }
  strong { font-size: 15px; font-weight: 600; }
  i { display: block; height: 4px; overflow: hidden; background: #dcebef; border-radius: 2px; }
  i::before { content: ""; display: block; width: 44%; height: 100%; background: #0e5a6b; border-radius: 2px;
    animation: cross 1.25s ease-in-out infinite; }
  @keyframes appear { from { opacity: 0; transform: translateY(5px) scale(0.992); } }
  @keyframes cross { from { transform: translateX(100%); } to { transform: translateX(-228%); } }
  @media (prefers-reduced-motion: reduce) { main, i::before { animation: none; } }
</style>
</head>
<body>
<main>
  <header>
    <img src="${readIcon(iconPath)}" width="44" height="44" alt="">
    <div><p dir="ltr">MORVANE ACCOUNTING</p><h1>مورفان | Morvane</h1></div>
  </header>
  <section>
    <div role="status"><strong>تجهيز بيئة العمل</strong><p>تحميل قاعدة البيانات والنوافذ الأساسية</p></div>
    <i></i>
  </section>
</main>
</body>
</html>`;
}

function readIcon(path: string): string {
  try {
    return `data:image/svg+xml;base64,${readFileSync(path).toString('base64')}`;
  } catch {
    return 'data:,';
  }
}
