/** A web address in a line of output. The emulator's own pattern ends at the first bracket, which leads to another page. */
export const WEB_ADDRESS =
  /(?:https?|HTTPS?):\/\/(?:[^\s"'!*(){}|\\^<>`]|\([^\s"'!*(){}|\\^<>`]*\))*(?:[^\s"':,.!?{}|\\^~[\]`()<>]|\([^\s"'!*(){}|\\^<>`]*\))/;
