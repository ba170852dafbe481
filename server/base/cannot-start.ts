/** Something that whoever runs the server has to put right. Its message is printed without a stack trace. */
export class CannotStart extends Error {}
