/** Worker: a clock for pages while the browser draws no frames. The timers of a worker are never slowed down. */

setInterval(() => postMessage(0), 16);
