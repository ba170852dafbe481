/*
 * Runs `ruleSections` on five texts and compares heading and paragraphs as pairs, so order counts
 * too: mixed numbering, a heading without text, a price, bare numbered lines, blank input.
 */
import { expect, test } from "vitest";
import { ruleSections } from "./rule-sections";

test.each([
  ["一、发布\r\n 甲 \r\n\r\n乙\n2. 审核\n丙", { 发布: ["甲", "乙"], 审核: ["丙"] }],
  ["前言\n一、\n二、审核\n丙", { 规则说明: ["前言", "一、"], 审核: ["丙"] }],
  ["一、费用\n1.5元起", { 费用: ["1.5元起"] }],
  ["1、不得刷单\n2、不得私下交易", { 规则说明: ["1、不得刷单", "2、不得私下交易"] }],
  [" \n", { 规则说明: ["规则内容暂未填写"] }],
])("%j is cut into its sections, and nothing is lost", (text, expected) => {
  expect(ruleSections(text).map(({ heading, paragraphs }) => [heading, paragraphs])).toEqual(
    Object.entries(expected),
  );
});
