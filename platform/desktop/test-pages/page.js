// A small window for tests: it writes down what reaches it.
const query = new URLSearchParams(location.search);
const bridge = window.morvaneWindow;
const seen = (window.seen = { keys: '', events: [], query: location.search, frames: 0 });

document.querySelector('#title').textContent = query.get('window');
addEventListener('keydown', (event) => {
  const name = `${event.ctrlKey ? 'Ctrl+' : ''}${event.key}`;
  seen.keys += event.defaultPrevented ? `[cancelled ${name}]` : name.length === 1 ? name : `<${name}>`;
});
bridge?.onNotice((notice) => seen.events.push(notice));
document.querySelector('#first').focus();
document.querySelector('#first').select();
requestAnimationFrame(function count() {
  seen.frames += 1;
  requestAnimationFrame(count);
});

// For the bench: tells when the page has been drawn, and drawn again after it was hidden.
if (query.has('timed')) {
  const tellDrawn = () =>
    requestAnimationFrame(() => requestAnimationFrame(() => bridge.ask(`drawn ${query.get('window')}`)));
  tellDrawn();
  document.addEventListener('visibilitychange', () => document.hidden || tellDrawn());
}
