/** How each kind begins. Every company of the PC, of whatever version, keeps what begins so from models and chats. */
export const tokenStarts = { runtime: 'otl_', device: 'otd_', person: 'otp_', 'external-agent': 'otx_' } as const;

export type TokenKind = keyof typeof tokenStarts;

/** Opens a company to whoever holds it. `newToken` makes them, and no other text passes for one. */
export type AppToken = `${(typeof tokenStarts)[TokenKind]}${string}`;

/** One that was chosen by whoever starts the company. The PC's other companies know it by `runtime.json` alone. */
export function givenToken(token: string): AppToken {
  return token as AppToken;
}
