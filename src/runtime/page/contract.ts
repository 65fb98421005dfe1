/** What the main process calls in pages, with plain values. */
export interface PageCalls {
  addFrame(attributes: object): object;
  askBeforeDialogs(question: string): void;
  hideFocusEvents(isHidden: boolean): void;
  keepFromApps(): void;
  keepShortcuts(): void;
  stayAt(root: string): void;
  untilStill(): Promise<void>;
  watchPage(): void;
}
