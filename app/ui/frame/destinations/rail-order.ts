export const defaultRailOrder = ['tasks', 'chats', 'calls', 'team'] as const;

export type DestinationKey = (typeof defaultRailOrder)[number];

/** The stored keys that are destinations, then the destinations that they lack. */
export function completeOrder(stored: readonly string[] = []): DestinationKey[] {
  const known = stored.flatMap((key) => defaultRailOrder.filter((destination) => destination === key));
  return [...new Set([...known, ...defaultRailOrder])];
}

/** The dragged key takes the target's place: after it when it came from above, else before it. */
export function droppedOn(
  order: readonly DestinationKey[],
  dragged: DestinationKey,
  target: DestinationKey,
): DestinationKey[] {
  return order.filter((key) => key !== dragged).toSpliced(order.indexOf(target), 0, dragged);
}

export function isDefaultOrder(order: readonly DestinationKey[]): boolean {
  return order.every((key, index) => key === defaultRailOrder[index]);
}
