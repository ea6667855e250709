import { dayMs } from '../../common/time/durations.ts';

const laterDate = `const Today = Date;
globalThis.Date = class extends Today {
  constructor(...given) { super(...(given.length > 0 ? given : [Date.now()])); }
  static now() { return Today.now() + ${dayMs}; }
};`;

/** Lets a runtime that starts with these variables live a day later than this machine. */
export const nextMorning = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(laterDate)}` };
