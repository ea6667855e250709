/** In characters, but for `rows`: the most messages read. They keep the input within one cheap model call. */
export const pictureLimits = {
  personLine: 600,
  agentLine: 240,
  quietLine: 160,
  chat: 1400,
  personChat: 2800,
  chatLeast: 420,
  lines: 16_000,
  changes: 3500,
  asks: 2000,
  team: 2200,
  rows: 2000,
};

export function takeWhileFits(lines: readonly string[], room: number): string[] {
  let used = 0;
  const firstOver = lines.findIndex((line) => {
    used += line.length + 1;
    return used > room;
  });
  return lines.slice(0, firstOver < 0 ? undefined : firstOver);
}

/** Shares room by weight. The modest are served first, and what they leave goes to the others. */
export function splitBudget<Claim extends { need: number; weight: number }>(
  claims: readonly Claim[],
  room: number,
): Map<Claim, number> {
  const shares = new Map<Claim, number>();
  let roomLeft = room;
  let weightLeft = claims.reduce((sum, { weight }) => sum + weight, 0);
  for (const claim of claims.toSorted((a, b) => a.need / a.weight - b.need / b.weight)) {
    const share = Math.min(claim.need, Math.floor((roomLeft * claim.weight) / weightLeft));
    shares.set(claim, share);
    roomLeft -= share;
    weightLeft -= claim.weight;
  }
  return shares;
}
