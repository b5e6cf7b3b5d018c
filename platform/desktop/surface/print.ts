/** In a copy of a page that goes to the printer: prints it once it is complete, and closes. */

import { keepColumns } from './paper.ts';

addEventListener('load', () => {
  void document.fonts.ready.then(() => {
    keepColumns();
    window.print();
    window.close();
  });
});
