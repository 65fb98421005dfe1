/** The words of a text, lower-cased, also those within "parseXMLFile". Order and repeats are kept. */
export const tokeniseText = (text: string): string[] =>
  text
    .replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/g, ' ')
    .split(/[^A-Za-z\d]+/)
    .filter((token) => token.length >= 2)
    .map((token) => token.toLowerCase());

/** What the full-text index is fed for a record's files: the words of each path, and the path itself. */
export const tokenisePaths = (paths: readonly string[]): string =>
  paths
    .map((path) => path.trim())
    .filter(Boolean)
    .flatMap((path) => [...tokeniseText(path), path])
    .join(' ');
