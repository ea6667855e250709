/** The figures of the previous reading, from which the processor's share is measured. */
export interface StatsMemo {
  cpuMs: number;
  uptimeMs: number;
}

export function processStats(memo: StatsMemo, vectors: { workers: number; bytes: number }) {
  const memory = process.memoryUsage();
  const { user, system } = process.cpuUsage();
  const cpuMs = Math.round((user + system) / 1000);
  const uptimeMs = Math.round(process.uptime() * 1000);
  const elapsed = uptimeMs - memo.uptimeMs;
  const cpuPercent = elapsed > 0 ? Math.round(((cpuMs - memo.cpuMs) / elapsed) * 1000) / 10 : 0;
  Object.assign(memo, { cpuMs, uptimeMs });
  return {
    pid: process.pid,
    rssMb: mebibytes(memory.rss),
    heapUsedMb: mebibytes(memory.heapUsed),
    heapTotalMb: mebibytes(memory.heapTotal),
    externalMb: mebibytes(memory.external),
    cpuMs,
    uptimeMs,
    cpuPercent,
    vectorWorkers: vectors.workers,
    vectorIndexMb: mebibytes(vectors.bytes),
  };
}

function mebibytes(bytes: number): number {
  return Math.round((bytes / 2 ** 20) * 10) / 10;
}
