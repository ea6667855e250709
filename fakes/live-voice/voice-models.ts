/** What an account reads to see that its key works. */
export const voiceModels = { object: 'list', data: [{ id: 'gpt-realtime-2.1', object: 'model' }] };
