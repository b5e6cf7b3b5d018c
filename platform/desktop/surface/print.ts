/** In a copy of a page that goes to the printer: prints it once it is complete, and closes. */

addEventListener('load', () => {
  void document.fonts.ready.then(() => {
    window.print();
    window.close();
  });
});
