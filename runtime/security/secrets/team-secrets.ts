/** The vault's entries by which a PC of the maker's team receives feedback. They are never offered to agents. */
export const teamKeyId = 'feedback-receiver-key';
export const serviceAccountId = 'feedback-service-account';

/** Where the key-value store keeps the receiver that was set up here. */
export const receiverRecord = ['feedback', 'receiver'] as const;
