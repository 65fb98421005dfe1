/**
 * Runs in every document, in its own world. The dialog of `print` lies over the whole window, whose owner therefore
 * answers this question first. The page does not know it, and so cannot ask it.
 */
export const askBeforePrinting = (question: string) => {
  const confirm = window.confirm.bind(window);
  const print = window.print.bind(window);
  window.print = () => {
    if (confirm(question)) print();
  };
};
