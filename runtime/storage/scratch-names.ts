/** What the app itself keeps in the scratch folder, which agents write in, too. It belongs to the turns that it was made in. */
export const scratchNames = {
  /** What long commands answered, in a folder for each turn. */
  commands: 'commands',
  /** Copies of pictures that agents look at. */
  pictures: 'vision',
  /** Begins the name of a recording that a model listens to. */
  recording: 'listen-',
} as const;
