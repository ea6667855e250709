/**
 * What another device has answered. It may run an older version, or lie: so this type has no fields, and can't be cast to one
 * that has. A reader such as `asObject` makes a value of it.
 */
export type PeerAnswer = 'what nobody has read yet';
