export const maxBodyLength = 100_000;
export const maxAttachments = 20;
/** Of an answer to a question, which may ask for all the photos of a day. */
export const maxAnswerFiles = 100;
export const maxLineSecrets = 20;
