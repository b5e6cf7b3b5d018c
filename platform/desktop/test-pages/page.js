// A small window of the tests: it records what reaches it.
const query = new URLSearchParams(location.search);
const bridge = window.morvaneWindow;
window.seen = { keys: '', events: [], query: location.search };
document.querySelector('#title').textContent = query.get('window');
addEventListener(
  'keydown',
  (event) => (window.seen.keys += event.key.length === 1 ? event.key : `<${event.key}>`),
);
document.querySelector('#close').onclick = () => bridge.close();
bridge?.onNotice((notice) => window.seen.events.push(notice));
document.querySelector('#first').focus();
bridge?.stands?.(query.get('window'));
