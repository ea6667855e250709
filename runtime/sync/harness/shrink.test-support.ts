import type { RandomCompany, Script } from './random-company.test-support.ts';

/** The fewest steps that still end in that fault. */
export async function shrink(company: RandomCompany, script: Script, fault: string): Promise<Script> {
  let { steps } = script;
  for (let size = steps.length >> 1; size >= 1; ) {
    let hasCut = false;
    for (let at = 0; at < steps.length; ) {
      const fewer = steps.toSpliced(at, size);
      if ((await company.play({ ...script, steps: fewer })) === fault) {
        steps = fewer;
        hasCut = true;
      } else at += size;
    }
    if (size > 1) size >>= 1;
    else if (!hasCut) break;
  }
  return { ...script, steps };
}
