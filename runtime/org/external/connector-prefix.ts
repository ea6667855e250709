/** What the ids of all senders behind one outside connection begin with. */
export function connectorPrefix(memberId: string): string {
  return `${memberId.split(':', 3).join(':')}:`;
}
