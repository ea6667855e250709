export const maxBodyLength = 100_000;
export const maxAttachments = 20;
export const maxLineSecrets = 20;
