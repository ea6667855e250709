/** The fewest steps that still end alike. */
export async function shrink<Step>(all: Step[], isAlike: (steps: Step[]) => Promise<boolean>): Promise<Step[]> {
  let steps = all;
  for (let size = steps.length >> 1; size >= 1; ) {
    let hasCut = false;
    for (let at = 0; at < steps.length; ) {
      const fewer = steps.toSpliced(at, size);
      if (await isAlike(fewer)) {
        steps = fewer;
        hasCut = true;
      } else at += size;
    }
    if (size > 1) size >>= 1;
    else if (!hasCut) break;
  }
  return steps;
}
