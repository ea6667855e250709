/** Why the desktop can keep no secrets now. The runtime tells the first from the others, since the person can mend it. */
export const keyringTexts = {
  closed:
    'The keyring was not unlocked or set up. Tamsel needs it to store secrets safely; Try again asks for its password again.',
  none: 'No system keyring is available, so secrets cannot be stored safely.',
  noStorage: 'Secure storage is not available on this system.',
} as const;
