import { Worker } from 'node:worker_threads';

/**
 * Ends this process once it takes more memory or time. Libraries unpack without pause into buffers that no heap limit covers,
 * so another thread keeps watch.
 */
export function watchMemory(maxBytes, maxMs) {
  const watch = `setInterval(() => {
    const isOver = process.memoryUsage.rss() > ${Number(maxBytes)} || performance.now() > ${Number(maxMs)};
    if (isOver) process.kill(process.pid, 'SIGKILL');
  }, 20)`;
  new Worker(watch, { eval: true }).unref();
}
