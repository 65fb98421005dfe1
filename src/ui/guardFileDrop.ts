/** A file dropped where nothing takes it would replace the page. */
export const guardWindowFileDrop = (): void => {
  const guard = (event: DragEvent) => {
    if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
  };
  addEventListener('dragover', guard);
  addEventListener('drop', guard);
};
