import { Cron } from 'croner';

const maxCachedEvaluators = 200;
const evaluators = new Map<string, Cron>();

export function isCronExpression(expression: unknown): boolean {
  try {
    return typeof expression === 'string' && Boolean(cronFor(expression, undefined));
  } catch {
    return false;
  }
}

/** Strictly after `after`. Throws for an expression or zone that the evaluator cannot use. */
export function nextCronTime(expression: string, zone: string | undefined, after: number): number | undefined {
  return cronFor(expression, zone).nextRun(new Date(after))?.getTime();
}

function cronFor(expression: string, timezone: string | undefined): Cron {
  const key = `${expression}|${timezone ?? ''}`;
  const cached = evaluators.get(key);
  if (cached) return cached;
  // A sixth field would name seconds, and so get under the least interval of a minute.
  const cron = new Cron(expression, { paused: true, timezone, mode: '5-part' });
  if (evaluators.size > maxCachedEvaluators) evaluators.clear();
  evaluators.set(key, cron);
  return cron;
}
