/** What an account reads to see that its key works. */
export const voiceModels = {
  object: 'list',
  data: ['gpt-realtime-2.1', 'gpt-live-1.1'].map((id) => ({ id, object: 'model' })),
};
