/**
 * What this PC keeps of each other device under that one's number, alone or before a slash. Numbers move when two PCs merge
 * theirs: only what stands here follows.
 */
export const keptByDevice = {
  /** When the last complete link-up with it was. */
  linkedAt: 'sync.linked',
  /** How far the versions that it made and that went without a tombstone had counted. */
  letGo: 'sync.let-go',
  /** Which starts it told of, and how far it had counted in the versions that came from it. */
  starts: 'sync.starts',
  /** Which of the company's records a member's device has. */
  given: 'sync.given',
  /** The chats whose earlier lines a member's device has. */
  readChats: 'sync.backfill',
  /** The agents whose home project and record a member's device has. */
  agents: 'sync.homes',
} as const;

/** What a member's device was given, and what is forgotten with it. */
export const givenToDevice = [keptByDevice.given, keptByDevice.readChats, keptByDevice.agents] as const;
