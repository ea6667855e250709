/** A line below the head of a table, or between two sections. */
export const markdownRuler = /^[ \t|:-]+$/gm;
