/** In a copy of a page that goes to the printer: prints it once it is complete, and closes. */

import { keepColumns } from './paper.ts';

addEventListener('load', () => {
  // Those that paper alone uses would only begin to load when it is printed.
  void Promise.allSettled([...document.fonts].map((font) => font.load())).then(() => {
    for (const { cssRules } of document.styleSheets) showAsPrinted(cssRules);
    keepColumns();
    window.print();
    window.close();
  });
});

const asOnPaper: Partial<Record<string, string>> = { print: 'all', screen: 'not all' };

/** What the page is like on paper can be measured before it is printed. */
function showAsPrinted(rules: CSSRuleList): void {
  for (const rule of rules) {
    if (rule instanceof CSSMediaRule)
      rule.media.mediaText = asOnPaper[rule.media.mediaText] ?? rule.media.mediaText;
    if ('cssRules' in rule) showAsPrinted(rule.cssRules as CSSRuleList);
  }
}
