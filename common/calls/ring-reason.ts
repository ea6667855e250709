/** What stands while it rings when whoever calls gave no reason. */
export const unsaidReasons = { agent: 'Call', person: 'You are called into a call' };

/** Nothing where only the app's own words stand: later they tell nobody anything. */
export function saidReason(why: string | undefined): string | undefined {
  return why && !Object.values(unsaidReasons).includes(why) ? why : undefined;
}
