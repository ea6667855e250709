interface Effort {
  distance: number;
  targetSize: number;
}

export function difficulty(distance: number, targetSize: number): number {
  return Math.log2(distance / targetSize + 1);
}

/** One of a hand's gestures: the more alike, the likelier. `lengths` and `efforts` say how far apart still counts. */
export function pickAlike<Gesture extends Effort>(
  gestures: readonly Gesture[],
  { distance, targetSize, lengths, efforts }: Effort & { lengths: number; efforts: number },
  drawn: number,
  except?: Gesture,
): Gesture {
  const weights = gestures.map((gesture) => {
    if (gesture === except) return 0;
    const length = Math.log(gesture.distance / distance) / lengths;
    const effort = (difficulty(gesture.distance, gesture.targetSize) - difficulty(distance, targetSize)) / efforts;
    return Math.exp(-(length ** 2 + effort ** 2) / 2) + 1e-6;
  });
  let rest = drawn * weights.reduce((sum, weight) => sum + weight, 0);
  const index = weights.findIndex((weight) => (rest -= weight) <= 0);
  return gestures.at(index) as Gesture;
}
