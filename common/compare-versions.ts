const versionPattern = /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?(?:-([\da-zA-Z.-]+))?$/;

/**
 * Below 0 when `a` is the earlier one; a number left out is 0. NaN when either is no version, so that every comparison
 * with it is false.
 */
export function compareVersions(a: string, b: string): number {
  const [left, right] = [versionPattern.exec(a.trim()), versionPattern.exec(b.trim())];
  if (!left || !right) return Number.NaN;
  const difference = [1, 2, 3].map((place) => Number(left[place] ?? 0) - Number(right[place] ?? 0)).find(Boolean);
  if (difference) return difference;
  const [preLeft, preRight] = [left[4], right[4]];
  if (preLeft && preRight) return preLeft.localeCompare(preRight, 'en', { numeric: true });
  return Number(!preLeft) - Number(!preRight);
}

export function isVersion(text: string): boolean {
  return versionPattern.test(text.trim());
}
