/** A copy of the page as it stands, without scripts, to be printed elsewhere. */

/** A table of thousands that draws only the rows in view: it gives them all as HTML, which takes no elements. */
export interface PrintedTable extends HTMLTableElement {
  printedRows?: () => string;
}

/** For a page's own `print()`, which expects everything to be done when it returns. */
export function copyToPrint(): string {
  dispatchEvent(new Event('beforeprint'));
  const copy = copyDocument();
  dispatchEvent(new Event('afterprint'));
  return copy;
}

/** A page that draws something for paper alone hears `beforeprint` and has two frames for it. */
export async function copyWhenReady(): Promise<string> {
  dispatchEvent(new Event('beforeprint'));
  for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame);
  const copy = copyDocument();
  dispatchEvent(new Event('afterprint'));
  return copy;
}

function copyDocument(): string {
  const copy = document.documentElement.cloneNode(true) as HTMLElement;
  for (const element of copy.querySelectorAll('script, link[rel="modulepreload"], base, noscript'))
    element.remove();
  const twins = <T extends Element>(selector: string) => {
    const copies = copy.querySelectorAll<T>(selector);
    return [...document.querySelectorAll<T>(selector)].map((own, index) => [own, copies[index]!] as const);
  };

  for (const [own, twin] of twins<HTMLInputElement>('input')) {
    twin.toggleAttribute('checked', own.checked);
    if (own.type !== 'file' && own.type !== 'password') twin.setAttribute('value', own.value);
  }
  for (const [own, twin] of twins<HTMLTextAreaElement>('textarea')) twin.textContent = own.value;
  for (const [own, twin] of twins<HTMLOptionElement>('option'))
    twin.toggleAttribute('selected', own.selected);
  for (const [own, twin] of twins<HTMLCanvasElement>('canvas')) {
    const picture = document.createElement('img');
    for (const { name, value } of twin.attributes) picture.setAttribute(name, value);
    picture.src = own.toDataURL();
    twin.replaceWith(picture);
  }
  // Rules added by script stand in no text. Where there is one it says more: "font" with a variable reads back empty.
  for (const [own, twin] of twins<HTMLStyleElement>('style'))
    if (own.sheet && !own.textContent) twin.textContent = textOf(own.sheet);
  for (const sheet of document.adoptedStyleSheets) {
    const style = document.createElement('style');
    style.textContent = textOf(sheet);
    copy.querySelector('head')?.append(style);
  }
  const rows: string[] = [];
  for (const [own, twin] of twins<PrintedTable>('table')) {
    if (!own.printedRows) continue;
    rows.push(own.printedRows());
    for (const body of twin.querySelectorAll('tbody')) body.remove();
    const body = document.createElement('tbody');
    body.dataset['rows'] = '';
    twin.append(body);
  }
  // No text of the page reads like this tag: its signs would stand there escaped.
  const html = copy.outerHTML.replaceAll('<tbody data-rows="">', () => `<tbody>${rows.shift()}`);
  return `<!doctype html>${html}`;
}

const textOf = (sheet: CSSStyleSheet) => [...sheet.cssRules].map((rule) => rule.cssText).join('\n');
