interface Figure {
  label: string;
  value: number;
}

/** Milliseconds of one run. */
export async function timeOf(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** The median milliseconds of several runs. */
export async function medianTime(runs: number, work: (run: number) => unknown): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < runs; run++) times.push(await timeOf(() => work(run)));
  return percentile(times, 50);
}

export function percentile(values: number[], percent: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * percent) / 100))] ?? Number.NaN;
}

/** One line: a figure beside the plain baseline measured in the same run, and their ratio. */
export function report(unit: string, ours: Figure, baseline: Figure): void {
  const ratio = (ours.value / baseline.value).toFixed(2);
  console.log(
    `  ${ours.label.padEnd(58)} ${amount(ours, unit)}  ${ratio.padStart(7)} × ${baseline.label} (${amount(baseline, unit).trim()})`,
  );
}

function amount({ value }: Figure, unit: string): string {
  const digits = value >= 100 ? 0 : value >= 1 ? 1 : 3;
  return `${value.toFixed(digits).padStart(9)} ${unit.padEnd(7)}`;
}
