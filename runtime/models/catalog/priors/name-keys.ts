import { type ModelFamily, modelFamily, modelKey } from '../../../../common/models/model-family.ts';

const trailingWord =
  /^(?:max|maximum|xhigh|high|medium|low|minimal|none|fallback|reasoning|non|thinking|adaptive|with|default|\d{4,})$/;

/** A family without its context sizes: the "1m" edition of a model is the same model. */
export function familyKey(name: string): ModelFamily {
  const { family, version } = modelFamily(name);
  const parts = family.split('-').filter((part) => !/^\d+[km]$/.test(part));
  return { family: parts.join('-'), version };
}

/** The key of a model in the index of quality scores: "Model X 4.5 (Thinking)" is "modelx45". */
export function priorsNameKey(name: string): string {
  const bare = modelKey(name).replace(/\([^)]*\)|\[[^\]]*\]/g, ' ');
  const words = bare.match(/[a-z0-9]+/g) ?? [];
  const last = words.findLastIndex((word) => !trailingWord.test(word));
  return words.slice(0, Math.max(last, 0) + 1).join('');
}
