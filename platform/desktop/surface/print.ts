/** In a copy of a page that goes to the printer: prints it once it is complete, and closes. */

import { keepColumns } from './paper.ts';

addEventListener('load', () => {
  // Those that paper alone uses would only begin to load when it is printed.
  void Promise.allSettled([...document.fonts].map((font) => font.load())).then(() => {
    keepColumns();
    window.print();
    window.close();
  });
});
